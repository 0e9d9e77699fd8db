/*
 * Turns the provider entries of a configuration file into definitions with a cleaned address, a
 * resolved key, timeouts and models. A key may refer to variables: providersOf puts in their
 * values, while providerKeyNames reports just their names. Listed and unlisted models go through
 * the same function, so both get the same defaults.
 */
import type { ModelChoice } from '@velmor/shared/agent-server/session';
import type { Variables } from '../environment/server-environment.ts';
import type { ModelDefinition, ProviderDefinition } from './configuration-contract.ts';
import type { GlobalFile } from './configuration-schema.ts';
import { referencedVariables, resolveReferences } from './variable-references.ts';

type ProviderEntries = GlobalFile['provider'];

const DEFAULT_TIMEOUT_MS = 300_000;
/** For models of the user's own endpoints, about which nothing is known. */
const DEFAULT_LIMIT = { context: 128_000, output: 8192 };

/** A provider without an address is left out: nothing could be sent to it. */
export function providersOf(entries: ProviderEntries, variables: Variables): Map<string, ProviderDefinition> {
  const providers = new Map<string, ProviderDefinition>();
  for (const [id, { protocol, options, models }] of Object.entries(entries)) {
    if (!options.baseURL) continue;
    providers.set(id, {
      id,
      protocol,
      baseURL: options.baseURL.replace(/\/+$/, ''),
      ...keyOf(options.apiKey, variables),
      timeoutMs: options.timeout ?? DEFAULT_TIMEOUT_MS,
      chunkTimeoutMs: options.chunkTimeout ?? DEFAULT_TIMEOUT_MS,
      models: new Map(Object.entries(models).map(([key, model]) => [key, modelOf(key, model)])),
    });
  }
  return providers;
}

export function providerKeyNames(entries: ProviderEntries): string[] {
  return Object.values(entries).flatMap(({ options }) => referencedVariables(options.apiKey ?? ''));
}

/** "<provider>/<key>"; the key may hold further slashes. */
export function modelChoiceOf(text = ''): ModelChoice | undefined {
  // "a/b/c" gives provider "a" and model "b/c". When either side is empty, as in "a" or "/b",
  // there is no choice.
  const [providerID, ...key] = text.split('/');
  const modelID = key.join('/');
  return providerID && modelID ? { providerID, modelID } : undefined;
}

/** The settings of a model that the provider's entry does not list. */
export function unlistedModel(key: string): ModelDefinition {
  return modelOf(key, { headers: {} });
}

/**
 * Has three results. Without a written key the provider is keyless; with a reference to an unset
 * or empty variable both fields are absent, so a missing key differs from an unneeded one.
 * Otherwise the values are put in: with A set to "x", "{env:A}-1" becomes "x-1".
 */
function keyOf(written: string | undefined, variables: Variables): Pick<ProviderDefinition, 'apiKey' | 'keyless'> {
  if (!written) return { keyless: true };
  if (referencedVariables(written).some((name) => !variables[name])) return {};
  return { apiKey: resolveReferences(written, (name) => variables[name] ?? '') };
}

/**
 * A limit of 0 counts as not given and falls back to the default, separately for context and
 * output.
 */
function modelOf(key: string, model: ProviderEntries[string]['models'][string]): ModelDefinition {
  return {
    key,
    id: model.id ?? key,
    headers: model.headers,
    inputs: model.modalities?.input ?? ['text'],
    limit: {
      context: model.limit?.context || DEFAULT_LIMIT.context,
      output: model.limit?.output || DEFAULT_LIMIT.output,
    },
  };
}
