import { messageOf } from '../../core/base/error-message.ts';
import { BrowserAutomationError, invalidRequest } from './automation-errors.ts';
import type { DebuggerLink } from './debugger-link.ts';
import aimScript from './page-scripts/element-aim.ts?page-script';
import inputScript from './page-scripts/element-input.ts?page-script';

export interface Point {
  x: number;
  y: number;
}

type TextWay = 'insert' | 'keys' | 'value' | 'editor';

const MAX_MOUSE_MOVES = 5;
const OUTSIDE: Point = { x: -1, y: -1 };

/** How the engine says that an element has left the document, and that it is not drawn. */
const ELEMENT_GONE =
  /detached from document|No node (found|with given id)|does not belong to the document|find context/i;
const ELEMENT_HIDDEN = /does not have a layout object|Could not compute/i;

/** A referenced element, for the time of one operation. */
export class PageElement {
  private objectId: Promise<string> | undefined;

  constructor(
    private readonly link: DebuggerLink,
    private readonly ref: string,
    private readonly backendNodeId: number,
    private readonly documentId: string,
    private readonly signal: AbortSignal,
  ) {}

  /**
   * Call this before each press and each text. What the operation has done before may have led to another site, which
   * would get them.
   */
  async assertSameDocument(): Promise<void> {
    const { id } = await this.link.document(this.signal);
    if (id === this.documentId) return;
    throw staleReference(`Element reference ${this.ref} is stale or unknown: another document has replaced its page`);
  }

  /**
   * Moves the mouse to the element, and follows it if a resize or an animation moves it meanwhile. Returns the point.
   */
  async moveMouseOver(): Promise<Point> {
    let point = await this.centre().catch(async (error: unknown) => {
      if (!isStale(error)) throw error;
      // What covers the element may be a menu that is open only because the mouse is still over it.
      await this.link.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...OUTSIDE }, this.signal);
      return this.centre().catch(() => Promise.reject(error));
    });
    for (let moves = 1; ; moves += 1) {
      await this.link.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point }, this.signal);
      if (moves === MAX_MOUSE_MOVES) return point;
      const next = await this.centre().catch((error: unknown) => {
        // A page that redraws the element under the mouse has put its successor in the same place.
        if (isStale(error)) return point;
        throw error;
      });
      if (Math.hypot(next.x - point.x, next.y - point.y) < 1) return point;
      point = next;
    }
  }

  /** Chooses the element if it is an option of a drop-down list, and gives the list's centre; else null. */
  async chooseOption(): Promise<Point | null> {
    const chosen = await this.call<Point | 'disabled' | null>(inputScript, 'chooseOption');
    if (chosen === 'disabled') throw invalidRequest(`Element ${this.ref} is disabled`);
    return chosen ?? null;
  }

  /** Gives the way in which the element takes text. */
  async focusAndSelect(clear: boolean): Promise<TextWay> {
    await this.ask('DOM.scrollIntoViewIfNeeded');
    const focus = () => this.call<TextWay | null>(inputScript, 'focusAndSelect', clear);
    // Many date fields are read-only until they have the focus.
    const way = (await focus()) ?? (await focus());
    if (!way) throw invalidRequest(`Element ${this.ref} takes no text: it is disabled, read-only or not a text field`);
    return way;
  }

  /** Fills the focused date or time field. */
  async setDate(text: string): Promise<void> {
    const example = await this.call<string | null>(inputScript, 'setDate', text);
    if (example) throw invalidRequest(`Element ${this.ref} takes only a value such as ${example}`);
  }

  async hasSelectedText(): Promise<boolean> {
    return (await this.call<boolean>(inputScript, 'hasSelectedText')) ?? false;
  }

  /** Gives false when the text is still to be inserted: it is a single line, or the field takes no paste. */
  async paste(text: string): Promise<boolean> {
    return (await this.call<boolean>(inputScript, 'paste', text)) ?? false;
  }

  /** Gives false when the element is no file field. */
  async setFiles(files: string[]): Promise<boolean> {
    const field = await this.call<{ disabled: boolean; multiple: boolean } | null>(inputScript, 'fileField');
    if (!field) return false;
    if (field.disabled) throw invalidRequest(`Element ${this.ref} is disabled`);
    // The engine would take the first file and drop the others.
    if (files.length > 1 && !field.multiple) throw invalidRequest(`Element ${this.ref} takes only one file`);
    await this.ask('DOM.setFileInputFiles', { files });
    return true;
  }

  /** Scrolls the element into view and gives the point of the viewport at which the mouse reaches it. */
  private async centre(): Promise<Point> {
    // The engine does both in this order.
    let [, aim] = await Promise.all([this.ask('DOM.scrollIntoViewIfNeeded'), this.aim()]);
    // An element under a fixed bar, or one that is only partly in view, counts as in view.
    if (aim.obstacle) {
      await this.call(aimScript, 'scrollToMiddle');
      aim = await this.aim();
    }
    if (aim.obstacle) throw this.stale(aim.obstacle);
    return { x: aim.x, y: aim.y };
  }

  private async aim(): Promise<Point & { obstacle?: string }> {
    const { model } = await this.ask<{ model?: { border?: number[]; content?: number[] } }>('DOM.getBoxModel');
    const quad = model?.border ?? model?.content;
    if (!quad || quad.length < 8) throw this.stale('has no visible box');
    if (!quad.every(Number.isFinite)) throw this.stale('has an invalid box');
    const mean = (axis: number) => quad.reduce((sum, value, at) => (at % 2 === axis ? sum + value : sum), 0) / 4;
    const centre = { x: mean(0), y: mean(1) };
    return (await this.call<Point & { obstacle?: string }>(aimScript, 'aim', centre.x, centre.y)) ?? centre;
  }

  /** Calls a function of a file in "page-scripts" with the element. Gives undefined when it fails in the page. */
  private async call<Result>(script: string, name: string, ...values: unknown[]): Promise<Result | undefined> {
    const functionDeclaration = `function (...values) { ${script}\nreturn pageScript.${name}(this, ...values); }`;
    const call = { functionDeclaration, arguments: values.map((value) => ({ value })), returnByValue: true };
    const answer = await this.ask<{ result: { value?: Result }; exceptionDetails?: object }>(
      'Runtime.callFunctionOn',
      call,
    );
    return answer.exceptionDetails ? undefined : answer.result.value;
  }

  private async ask<Result>(method: string, params = {}): Promise<Result> {
    try {
      this.objectId ??= this.resolve();
      return await this.link.send<Result>(method, { objectId: await this.objectId, ...params }, this.signal);
    } catch (error) {
      if (ELEMENT_GONE.test(messageOf(error))) throw this.stale('is no longer available');
      if (ELEMENT_HIDDEN.test(messageOf(error))) throw this.stale('has no visible box');
      throw error;
    }
  }

  /** Gives the element as an object, which ends with its document. An element of another one can have the same number. */
  private async resolve(): Promise<string> {
    const { backendNodeId } = this;
    const [{ object }] = await Promise.all([
      this.link.send<{ object?: { objectId: string } }>('DOM.resolveNode', { backendNodeId }, this.signal),
      this.assertSameDocument(),
    ]);
    if (!object) throw this.stale('is no longer available');
    return object.objectId;
  }

  private stale(reason: string): BrowserAutomationError {
    return staleReference(`Element ${this.ref} ${reason}`);
  }
}

function isStale(error: unknown): boolean {
  return error instanceof BrowserAutomationError && error.code === 'STALE_REF';
}

export function staleReference(message: string): BrowserAutomationError {
  return new BrowserAutomationError('STALE_REF', message, { suggestedAction: 'take_snapshot' });
}
