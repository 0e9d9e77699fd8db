/*
 * Gives typed access to a key-value store whose content may be missing, outdated or edited by
 * hand. Load methods check the raw value and fall back to a default or null, while save methods
 * mostly go through `save`, which stores first and logs second. No value is kept in memory: each
 * load reads the store again, so a change to the file takes effect at once. Loading is not always
 * free of writes, since an outdated model selection is deleted and an invalid close behaviour is
 * replaced.
 */
import { hostname } from 'node:os';
import type { CloseBehavior, Language, ThemeMode } from '@velmor/shared/actions/window';
import type { EndpointConfig, SelectedModel } from '@velmor/shared/actions/work';
import { isRecord } from '@velmor/shared/is-record';
import type { Logger } from '../base/host-logger.ts';
import { firstText, textsOf } from '../base/json-texts.ts';
import type { KeyValueStore } from './key-value-store.ts';

/**
 * The store adds `.json` to this name, so packaged and unpackaged runs keep separate files even in
 * the same folder. Another name would leave the present settings unread.
 */
export const settingsStoreName = (packaged: boolean) => (packaged ? 'work-settings' : 'work-settings-dev');

/** The user's settings. Nothing else reads or writes their store; every default is applied here, when reading. */
export class AppSettings {
  constructor(
    private readonly store: KeyValueStore,
    private readonly log: Logger,
  ) {}

  loadSelectedModel(): SelectedModel | null {
    const selected = this.record('selectedModel') as Partial<SelectedModel> | null;
    if (!selected) return null;
    // `String` keeps a selection without a model from throwing here. Either field is enough:
    // provider 'other' with model 'korvane/x' is dropped too.
    if (selected.provider === 'korvane' || String(selected.model).startsWith('korvane/')) {
      this.store.delete('selectedModel');
      this.log.info('[AppSettings] Removed legacy Korvane selected model');
      return null;
    }
    return selected as SelectedModel;
  }

  saveSelectedModel(model: SelectedModel): void {
    this.save('selectedModel', model, 'Selected model:', model);
  }

  clearSelectedModel(): void {
    this.store.delete('selectedModel');
    this.log.info('[AppSettings] Selected model cleared');
  }

  loadOllamaConfig(): EndpointConfig | null {
    return this.record('ollamaConfig');
  }

  saveOllamaConfig(config: EndpointConfig): void {
    this.save('ollamaConfig', config, 'Ollama config updated');
  }

  loadOpenAICompatibleConfig(): EndpointConfig | null {
    return this.record('openAICompatibleConfig');
  }

  saveOpenAICompatibleConfig(config: EndpointConfig): void {
    this.save('openAICompatibleConfig', config, 'OpenAI compatible config updated');
  }

  loadAnthropicCompatibleConfig(): EndpointConfig | null {
    return this.record('anthropicCompatibleConfig');
  }

  saveAnthropicCompatibleConfig(config: EndpointConfig): void {
    this.save('anthropicCompatibleConfig', config, 'Anthropic compatible config updated');
  }

  loadWorkingDirectory(): string | null {
    return this.text('workingDirectory');
  }

  saveWorkingDirectory(folder: string): void {
    this.save('workingDirectory', folder, 'Working directory:', folder);
  }

  /** The workspaces that the account with this phone number has shared. */
  loadSharingWorkspaceIds(account: string | null): string[] {
    // A list without an owner goes to whoever asks, even to a null account. With owner '1',
    // account '2' gets an empty list.
    const owner = this.text('sharingAccount');
    // Earlier versions have stored no owner.
    return owner && owner !== account ? [] : this.storedSharingIds();
  }

  /** Replaces the list of another account. */
  addSharingWorkspaceId(id: string, account: string): void {
    const ids = this.loadSharingWorkspaceIds(account);
    // Owner and list go into one write, so the file never pairs the new account with the old
    // account's list. If '1' owns ['b'], adding 'c' for '2' starts from [] and stores ['c'].
    this.store.update({ sharingAccount: account, sharingWorkspaceIds: ids.includes(id) ? ids : [...ids, id] });
  }

  removeSharingWorkspaceId(id: string): void {
    // Works on the stored list whoever owns it, and removes every duplicate of the id. The owner
    // stays, even when the list becomes empty.
    this.store.set(
      'sharingWorkspaceIds',
      this.storedSharingIds().filter((other) => other !== id),
    );
  }

  loadImageRouting(): boolean {
    const enabled = this.store.get('imageRoutingEnabled');
    // Only a stored `false` turns routing off; null or a text counts as not set.
    return typeof enabled === 'boolean' ? enabled : true;
  }

  saveImageRouting(enabled: boolean): void {
    this.save('imageRoutingEnabled', enabled, 'Image routing enabled:', enabled);
  }

  /** Null lets the program choose. */
  loadImageAgentModel(): string | null {
    return this.text('imageAgentModel');
  }

  saveImageAgentModel(model: string | null): void {
    // Null and an empty text both remove the key, so the next load gives null.
    if (model) this.store.set('imageAgentModel', model);
    else this.store.delete('imageAgentModel');
    this.log.info('[AppSettings] Image agent model:', model || 'auto');
  }

  loadCloseBehavior(): CloseBehavior {
    const behavior = this.store.get('closeBehavior');
    // A missing value gives 'auto' without a write. Anything else that is not in the list, such as
    // 'explode' or null, goes on to be overwritten.
    if (behavior === undefined || isOneOf(closeBehaviors, behavior)) return behavior ?? 'auto';
    this.store.set('closeBehavior', 'auto');
    return 'auto';
  }

  saveCloseBehavior(behavior: CloseBehavior): void {
    this.save('closeBehavior', behavior, 'Close behavior:', behavior);
  }

  loadThemeMode(): ThemeMode {
    const theme = this.store.get('themeMode');
    return isOneOf(themeModes, theme) ? theme : 'system';
  }

  saveThemeMode(theme: ThemeMode): void {
    this.save('themeMode', theme, 'Theme mode:', theme);
  }

  loadLanguage(): Language {
    const language = this.store.get('language');
    return isOneOf(languages, language) ? language : 'zh';
  }

  saveLanguage(language: Language): void {
    this.save('language', language, 'Language:', language);
  }

  loadInterfaceZoomFactor(): number {
    const factor = this.store.get('interfaceZoomFactor');
    // The finite check matters for files too: `JSON.parse` turns 1e999 into Infinity.
    return typeof factor === 'number' && Number.isFinite(factor) ? factor : 1;
  }

  /** Ignores what is no number: JSON would store it as null. */
  saveInterfaceZoomFactor(factor: number): void {
    if (Number.isFinite(factor)) this.save('interfaceZoomFactor', factor, 'Interface zoom factor:', factor);
  }

  /** The name under which phones see this computer. */
  loadDesktopName(): string {
    return this.text('desktopName') ?? hostname();
  }

  saveDesktopName(name: string): void {
    // Saving an empty name brings the computer's host name back at the next load.
    this.store.set('desktopName', name);
  }

  /** The stored values without defaults, for the settings page. */
  loadAllSettings(): Record<string, unknown> {
    const stored = this.store.all();
    // Absent keys are left out, not reported as undefined. A file with `debugMode` and `language`
    // yields only `debugMode`, because `language` is not in `reportedKeys`.
    return Object.fromEntries(reportedKeys.filter((key) => key in stored).map((key) => [key, stored[key]]));
  }

  private storedSharingIds(): string[] {
    return textsOf(this.store.get('sharingWorkspaceIds'));
  }

  private record(key: string): Record<string, unknown> | null {
    const value = this.store.get(key);
    return isRecord(value) ? value : null;
  }

  /**
   * An empty text becomes null, so callers need only one test for "not set".
   */
  private text(key: string): string | null {
    return firstText(this.store.get(key)) || null;
  }

  /**
   * The store throws when it cannot write, so a logged message means that the value was stored.
   * The value itself is logged only if the caller repeats it in `details`; the endpoint
   * configurations are not.
   */
  private save(key: string, value: unknown, message: string, ...details: unknown[]): void {
    this.store.set(key, value);
    this.log.info(`[AppSettings] ${message}`, ...details);
  }
}

const closeBehaviors: readonly CloseBehavior[] = ['auto', 'tray', 'quit'];
const themeModes: readonly ThemeMode[] = ['light', 'dark', 'system'];
const languages: readonly Language[] = ['zh', 'en'];
/**
 * `debugMode` has no load or save method here and is passed on as it stands in the file.
 */
const reportedKeys = [
  'selectedModel',
  'ollamaConfig',
  'openAICompatibleConfig',
  'anthropicCompatibleConfig',
  'debugMode',
  'workingDirectory',
];

/**
 * The cast lets `includes` take an unknown value. Undefined is in none of the lists, so a missing
 * setting fails the test and gets its default.
 */
function isOneOf<Value>(values: readonly Value[], value: unknown): value is Value {
  return (values as readonly unknown[]).includes(value);
}
