/*
 * Describes with Zod what configuration files and the front matter of agent files may hold, and
 * turns parsed input into typed values with defaults filled in. The schema of the global file
 * extends that of a workspace file, so a setting added to the latter is accepted in both. Entries
 * of the `agent` and `mcp` maps pass the file schemas as unknown values, which leaves their
 * checking to the code that uses the entry schemas. Unknown keys of the objects are dropped
 * without a fault.
 */
import { mcpFieldRules } from '@velmor/shared/mcp-entry';
import * as z from 'zod';

const action = z.enum(['allow', 'ask', 'deny']);
/**
 * The report on a faulty file puts the key path after the message, so the message itself names no
 * key.
 */
const ACTION_OR_MAP = 'Expected "allow", "ask", "deny" or a map of them';
const actionsByPattern = z.union([action, z.record(z.string(), action)], ACTION_OR_MAP);

/** One action for everything is short for a map with the key "*". */
const permission = z.preprocess(
  (value) => (action.safeParse(value).success ? { '*': value } : value),
  z.record(z.string(), actionsByPattern, ACTION_OR_MAP),
);

/**
 * Zero is refused too, so a time limit cannot be switched off by writing 0.
 */
const milliseconds = z.number().positive();

const agentTraits = {
  description: z.string().optional(),
  mode: z.enum(['primary', 'subagent', 'all']).optional(),
  hidden: z.boolean().optional(),
};

/**
 * Employees share only the traits above: their rules come as a list named `permissions`, not as
 * this map.
 */
const agentSettings = {
  ...agentTraits,
  model: z.string().optional(),
  temperature: z.number().optional(),
  permission: permission.optional(),
};

/** The front matter of an agent file. */
export const agentFileSchema = z.object({ ...agentSettings, tools: z.record(z.string(), z.boolean()).optional() });

/** An entry of the `agent` map. */
export const agentEntrySchema = z.object({
  ...agentSettings,
  prompt: z.string().optional(),
  disable: z.boolean().optional(),
});

/** An entry of the `agents` map: a digital employee or a member of a downloaded team. */
const employeeSchema = z.object({
  ...agentTraits,
  system: z.string().optional(),
  permissions: z.array(z.object({ action: z.string(), resource: z.string().default('*'), effect: action })).default([]),
});

/**
 * Wraps a shared type guard, so that the field gets the guard's type. An absent field passes; a
 * present one must satisfy the guard.
 */
const optional = <Value>(accepts: (value: unknown) => value is Value, expected: string) =>
  z.custom<Value>(accepts, expected).optional();

const mcpSettings = {
  enabled: optional(mcpFieldRules.enabled, 'Expected true or false'),
  timeout: optional(mcpFieldRules.timeout, 'Expected a number of milliseconds above 0'),
  environment: optional(mcpFieldRules.environment, 'Expected a map of texts'),
};

/**
 * `type` selects the one schema that checks the rest, so a bad `url` is not also reported as a
 * missing `command`. The program must be more than blanks, while its arguments may be any texts.
 */
export const mcpEntrySchema = z.discriminatedUnion(
  'type',
  [
    z.object({
      ...mcpSettings,
      type: z.literal('local'),
      command: z.tuple([z.string().trim().min(1)], z.string(), 'Expected a list of the program and its arguments'),
    }),
    z.object({
      ...mcpSettings,
      type: z.literal('remote'),
      url: z.string().refine(isWebAddress, 'Expected an http or https address without user name and password'),
      headers: optional(mcpFieldRules.headers, 'Expected a map of texts'),
      oauth: optional(mcpFieldRules.oauth, 'Expected false or a map of settings'),
    }),
  ],
  'Expected an entry of the type "local" or "remote"',
);

const modelSchema = z.object({
  id: z.string().optional(),
  name: z.string().optional(),
  headers: z.record(z.string(), z.string()).default({}),
  reasoning: z.boolean().optional(),
  modalities: z.object({ input: z.array(z.string()).optional() }).optional(),
  limit: z.object({ context: z.number().optional(), output: z.number().optional() }).optional(),
});

/**
 * A provider may be written as `{}`: it then speaks the openai protocol and has empty options and
 * no models.
 */
const providerSchema = z.object({
  protocol: z.enum(['openai', 'anthropic']).default('openai'),
  options: z
    .object({
      baseURL: z.string().optional(),
      apiKey: z.string().optional(),
      timeout: milliseconds.optional(),
      chunkTimeout: milliseconds.optional(),
    })
    .default({}),
  models: z.record(z.string(), modelSchema).default({}),
});

/** The entries of `agent` and `mcp` are checked one by one, with the schemas above. */
export const workspaceFileSchema = z.object({
  model: z.string().optional(),
  default_agent: z.string().optional(),
  instructions: z.array(z.string()).default([]),
  permission: permission.optional(),
  agent: z.record(z.string(), z.unknown()).default({}),
  mcp: z.record(z.string(), z.unknown()).default({}),
});

/** Only this file may define providers. Otherwise a cloned folder could send the user's key to another address. */
export const globalFileSchema = workspaceFileSchema.extend({
  provider: z.record(z.string(), providerSchema).default({}),
  agents: z.record(z.string(), employeeSchema).default({}),
});

export type WorkspaceFile = z.output<typeof workspaceFileSchema>;
export type GlobalFile = z.output<typeof globalFileSchema>;
/** The host's rules for each restricted workspace, by folder. */
export const workspacePermissionsSchema = z.record(z.string(), permission);

/**
 * The type after preprocessing: "ask" has become { '*': 'ask' }, so callers always get a map. Its
 * values may still be one action or a map of patterns.
 */
export type PermissionMap = z.output<typeof permission>;
export type Employee = z.output<typeof employeeSchema>;
export type McpSettings = z.output<typeof mcpEntrySchema>;

/**
 * Parsing is tried first because the URL constructor throws on a text that is no absolute address.
 */
function isWebAddress(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return (protocol === 'http:' || protocol === 'https:') && !username && !password;
}
