import { rendererLogger } from '../../shell/host/page-logger.ts';

/** A module that synchronous renders use once it is there. The first one that asks for it starts the load. */
export class LazyLibrary<Module> {
  private module: Module | undefined;
  private loading: Promise<void> | undefined;
  private failed = false;

  constructor(private readonly importModule: () => Promise<Module>) {}

  /** @param pendingLoads Receives the running load, so that the caller can render again after it. */
  get(pendingLoads: Set<Promise<void>>): Module | undefined {
    if (this.module || this.failed) return this.module;
    this.loading ??= this.load();
    pendingLoads.add(this.loading);
    return undefined;
  }

  private async load(): Promise<void> {
    try {
      this.module = await this.importModule();
    } catch (error) {
      // The browser remembers a failed import, so a retry would fail too. The text stays readable as plain text.
      this.failed = true;
      rendererLogger.error('[markdown] loading a library failed:', error);
    }
  }
}
