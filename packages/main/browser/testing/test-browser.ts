/*
 * Wires a real coordinator, registry and view surface to a `TestWindow`, with mocks where the user
 * would be asked. The factory given to the registry closes over one coordinator, log, `questions`
 * object and `running` set, so the managers it builds share them. The same objects are returned,
 * which lets a test steer them after the setup.
 */
import type { Dialogs } from '@velmor/desktop-shell';
import type { BrowserEvent } from '@velmor/shared/actions/browser-tab';
import { vi } from 'vitest';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { TestWindow } from '../../core/testing/test-window.ts';
import { BrowserAutomationCoordinator } from '../driving/automation-coordinator.ts';
import type { BrowserLeaseManager } from '../driving/page-leases.ts';
import { BrowserViewManager } from '../tabs/browser-view-manager.ts';
import { BrowserRuntimeRegistry } from '../tabs/runtime-registry.ts';
import { WebviewSurface } from '../tabs/web-view-surface.ts';

/** A registry with the runtime of one folder, in a window without a screen. */
export function testBrowser(directory = '/home/user/project', leases?: BrowserLeaseManager) {
  const log = testLog();
  const coordinator = new BrowserAutomationCoordinator({ leases });
  const views = { isOpening: vi.fn(() => false) };
  const window = new TestWindow();
  // The three mocks have no implementation: they give undefined until a test sets a result.
  const questions = {
    dialogs: { showMessage: vi.fn<Dialogs['showMessage']>(), askText: vi.fn<Dialogs['askText']>() },
    mainWindow: () => window,
    mayDiscardInput: vi.fn<(signal: AbortSignal) => Promise<boolean>>(),
  };
  // `isRunning` looks into this set at each call, so adding a session id later takes effect at
  // once.
  const running = new Set<string>();
  const isRunning = (sessionId: string) => running.has(sessionId);
  const registry = new BrowserRuntimeRegistry(
    (identity) =>
      new BrowserViewManager(identity, {
        surface: new WebviewSurface(),
        coordinator,
        views,
        questions,
        isRunning,
        log,
      }),
    log,
    () => Date.now(),
  );
  const { runtimeId, viewManager: manager } = registry.ensure(directory, 'ws_1');
  registry.setParentWindow(window);
  // Reads `sent` anew at each call, so later messages are included.
  const events = () => window.page.sent.map(({ data }) => data as BrowserEvent);
  return { log, coordinator, registry, runtimeId, manager, window, views, questions, running, events };
}
