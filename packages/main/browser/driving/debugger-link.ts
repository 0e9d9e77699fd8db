import type { PageView, Unsubscribe } from '@velmor/desktop-shell';
import { raceWithAbort } from './abort-race.ts';
import { abortedError, BrowserAutomationError } from './automation-errors.ts';

const COMMAND_TIMEOUT_MS = 7000;
const NETWORK_BUFFERS = { maxTotalBufferSize: 1_000_000, maxResourceBufferSize: 250_000, maxPostDataSize: 64_000 };

interface FrameTree {
  frameTree: { frame: { loaderId: string; url: string } };
}

interface ShownDocument {
  id: string;
  url: string;
  /** It has replaced another document while the question waited for its answer. */
  isNew: boolean;
}

/**
 * A page session's use of the page's debugger. It attaches with the first command, and closes for good when a command
 * hangs or is aborted, because the command's late effect or answer must not meet the next operation.
 */
export class DebuggerLink {
  private state: 'new' | 'attached' | 'closed' = 'new';
  private attaching: Promise<void> | null = null;
  private readonly subscriptions: Unsubscribe[];

  constructor(
    private readonly page: PageView,
    private readonly onClose: () => void,
  ) {
    this.subscriptions = [
      page.on('destroyed', () => this.close(false)),
      page.debugger.on('detached', () => this.close(false)),
    ];
  }

  get closed(): boolean {
    return this.state === 'closed';
  }

  /** The caller specifies the result's type, as the protocol defines it for the method. */
  async send<Result = unknown>(
    method: string,
    params: Record<string, unknown>,
    signal: AbortSignal,
    timeoutMs = COMMAND_TIMEOUT_MS,
  ): Promise<Result> {
    await this.attach(signal, timeoutMs);
    try {
      const command = () => this.page.debugger.sendCommand(method, params);
      return (await this.race(method, command, signal, timeoutMs)) as Result;
    } catch (error) {
      if (error instanceof BrowserAutomationError && error.code === 'TIMEOUT') this.close(true);
      throw error;
    }
  }

  /** Names the shown document. While another one is on its way, only that one answers. */
  async document(signal: AbortSignal, timeoutMs = COMMAND_TIMEOUT_MS): Promise<ShownDocument> {
    await this.attach(signal, timeoutMs);
    let isNew = false;
    const unsubscribe = this.page.debugger.on('message', ({ method }) => {
      isNew ||= method === 'Runtime.executionContextsCleared';
    });
    try {
      const ask = () => this.page.debugger.sendCommand('Page.getFrameTree', {});
      // Nothing closes when this hangs, as it does until a slow server answers: a late answer has no effect.
      const { frameTree } = (await this.race('Page.getFrameTree', ask, signal, timeoutMs)) as FrameTree;
      return { id: frameTree.frame.loaderId, url: frameTree.frame.url, isNew };
    } finally {
      unsubscribe();
    }
  }

  async attach(signal: AbortSignal, timeoutMs = COMMAND_TIMEOUT_MS): Promise<void> {
    if (this.closed) throw rendererGone('Browser page session is closed');
    if (this.page.isDestroyed()) {
      this.close(false);
      throw rendererGone('Browser renderer is no longer available');
    }
    if (this.state === 'attached') return;
    this.attaching ??= this.attachOnce(signal, timeoutMs).finally(() => {
      this.attaching = null;
    });
    return this.attaching;
  }

  /** Detaches until the next command. */
  rest(): void {
    if (this.state !== 'attached') return;
    this.state = 'new';
    this.page.debugger.detach();
  }

  close(detach: boolean): void {
    if (this.closed) return;
    const wasAttached = this.state === 'attached';
    this.state = 'closed';
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.onClose();
    if (detach && wasAttached && !this.page.isDestroyed()) this.page.debugger.detach();
  }

  private async attachOnce(signal: AbortSignal, timeoutMs: number): Promise<void> {
    const channel = this.page.debugger;
    const isOurs = !channel.isAttached();
    const enable = (method: string, params = {}) =>
      this.race(method, () => channel.sendCommand(method, params), signal, timeoutMs);
    try {
      if (isOurs) await this.race('Debugger.attach', () => channel.attach('1.3'), signal, timeoutMs);
      this.assertOpen();
      await Promise.all([enable('Runtime.enable'), enable('Log.enable'), enable('Network.enable', NETWORK_BUFFERS)]);
      this.assertOpen();
      this.state = 'attached';
    } catch (error) {
      if (isOurs) channel.detach();
      throw error;
    }
  }

  private assertOpen(): void {
    if (this.closed || this.page.isDestroyed()) throw rendererGone('Browser renderer closed during debugger attach');
  }

  private async race(
    label: string,
    command: () => Promise<unknown>,
    signal: AbortSignal,
    timeoutMs: number,
  ): Promise<unknown> {
    const abort = () => {
      this.close(true);
      return abortedError(label);
    };
    if (signal.aborted) throw abort();
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise((_, reject) => {
      const message = `${label} timed out after ${timeoutMs}ms`;
      timer = setTimeout(() => reject(new BrowserAutomationError('TIMEOUT', message)), timeoutMs);
    });
    try {
      return await raceWithAbort(Promise.race([command(), timeout]), signal, abort);
    } finally {
      clearTimeout(timer);
    }
  }
}

function rendererGone(message: string): BrowserAutomationError {
  return new BrowserAutomationError('RENDERER_GONE', message);
}
