/*
 * Gives a caller raw protocol access to one view's page over a session of its own. attach() opens
 * that session and passes its events on as 'message' until it ends or detach() gives it up.
 * sendCommand() needs an attachment and waits for both the session and the page's window before it
 * sends. Whichever promise `attachment` holds decides whose events still count.
 */
import type { PageTarget } from '../chromium/page-target.ts';
import type { ProtocolSession } from '../chromium/protocol-client.ts';
import { Emitter } from '../emitter.ts';
import type { DebuggerChannel, DebuggerEvents } from '../shell.ts';
import type { ViewScreen } from './view-screen.ts';
import type { ViewWindow } from './view-window.ts';

/** Without its text Enter submits no form and Space types nothing. */
const TEXTS_OF_KEYS = new Map([
  ['Enter', '\r'],
  ['Space', ' '],
]);
/** These press nothing. */
const MOUSE_MOVES = ['mouseMoved', 'mouseWheel'];

/** A separate session with a view's page, which does not receive the events of the shell's own commands. */
export class ViewDebugger extends Emitter<DebuggerEvents> implements DebuggerChannel {
  /**
   * Set before the session exists, so a second attach() throws even while the first is still under
   * way.
   */
  private attachment: Promise<ProtocolSession> | null = null;

  constructor(private readonly page: Promise<{ target: PageTarget; window: ViewWindow; screen: ViewScreen }>) {
    super();
  }

  isAttached(): boolean {
    return this.attachment !== null;
  }

  async attach(): Promise<void> {
    if (this.attachment) throw new Error('The debugger is already attached to this page.');
    const attachment = this.page.then(({ target }) => target.client.attach(target.id));
    this.attachment = attachment;
    // After detach() and a new attach(), the older session may still report events or its end. It
    // must then neither emit nor clear the newer attachment.
    const isCurrent = () => this.attachment === attachment;
    try {
      const session = await attachment;
      session.onAny((method, params) => isCurrent() && this.emit('message', { method, params }));
      session.onEnd((reason) => {
        if (!isCurrent()) return;
        this.attachment = null;
        this.emit('detached', { reason });
      });
    } catch (error) {
      if (isCurrent()) this.attachment = null;
      throw error;
    }
  }

  async sendCommand(method: string, params: Record<string, unknown> = {}): Promise<unknown> {
    if (!this.attachment) throw new Error('The debugger is not attached to this page.');
    const isKeyDown = method === 'Input.dispatchKeyEvent' && params.type === 'keyDown';
    const text = isKeyDown ? TEXTS_OF_KEYS.get(String(params.code)) : undefined;
    const [session, { window, screen }] = await Promise.all([this.attachment, this.page]);
    // Input from a program ends what counts as the user's own act: a keyDown does so, a mouseMoved
    // does not.
    if (method.startsWith('Input.') && !MOUSE_MOVES.includes(String(params.type))) screen.endUserAct();
    if (method === 'DOM.setFileInputFiles') await screen.prepareUpload(params.files as string[]);
    // `text` stands first, so a text among the caller's params wins.
    return window.whileAwake(() => session.sendRaw(method, { text, ...params }));
  }

  /** Also cancels an attachment in progress. */
  detach(): void {
    const { attachment } = this;
    if (!attachment) return;
    this.attachment = null;
    Promise.all([attachment, this.page])
      .then(([session, { target }]) => session.detach(target.client.browser))
      // The page has gone, and its sessions with it.
      .catch(() => undefined);
  }
}
