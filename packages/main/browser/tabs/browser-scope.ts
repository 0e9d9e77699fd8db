import type { BrowserScope } from '@velmor/shared/actions/browser';
import type { BrowserViewManager } from './browser-view-manager.ts';
import { browserRuntimeId } from './runtime-id.ts';
import type { BrowserRuntimeRegistry } from './runtime-registry.ts';

/** Finds the browser that an action's parameters name. */
export class BrowserScopes {
  constructor(
    private readonly registry: Pick<BrowserRuntimeRegistry, 'get' | 'ensure'>,
    private readonly defaultManager: BrowserViewManager,
  ) {}

  /** Naming a workspace folder makes its runtime when there is none yet. */
  resolveScopeViewManager(scope: BrowserScope): BrowserViewManager {
    const runtimeId = scope.runtimeId?.trim();
    const workspacePath = scope.workspacePath?.trim();
    const known = runtimeId ? this.registry.get(runtimeId) : null;
    if (known) return known.viewManager;
    if (workspacePath) return this.registry.ensure(workspacePath, scope.workspaceId).viewManager;
    if (runtimeId) throw new Error(`Browser runtime ${scope.runtimeId} is not available`);
    return this.defaultManager;
  }
}

/** The id that a scope names, whether or not that runtime exists. */
export function resolveScopeRuntimeId({ runtimeId, workspacePath }: BrowserScope): string | null {
  return runtimeId?.trim() || (workspacePath?.trim() ? browserRuntimeId(workspacePath) : null);
}
