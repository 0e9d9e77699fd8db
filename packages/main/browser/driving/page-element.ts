import { messageOf } from '../../core/base/error-message.ts';
import { BrowserAutomationError } from './automation-errors.ts';
import type { DebuggerLink } from './debugger-link.ts';

export interface Point {
  x: number;
  y: number;
}

/** How the engine says that an element has left the document, and that it is not drawn. */
const ELEMENT_GONE = /detached from document|No node (found|with given id)|does not belong to the document/i;
const ELEMENT_HIDDEN = /does not have a layout object|Could not compute/i;

const FOCUS_AND_SELECT = `function (clear) {
  this.focus();
  if (clear && 'value' in this) {
    this.value = '';
    this.dispatchEvent(new Event('input', { bubbles: true }));
  }
  if (typeof this.select === 'function') this.select();
}`;

/** A referenced element, for the time of one operation. */
export class PageElement {
  constructor(
    private readonly link: DebuggerLink,
    private readonly ref: string,
    private readonly backendNodeId: number,
    private readonly signal: AbortSignal,
  ) {}

  /** Scrolls the element into view and gives its centre in the viewport. */
  async centre(): Promise<Point> {
    await this.ask('DOM.scrollIntoViewIfNeeded');
    const { model } = await this.ask<{ model?: { border?: number[]; content?: number[] } }>('DOM.getBoxModel');
    const quad = model?.border ?? model?.content;
    if (!quad || quad.length < 8) throw this.stale('has no visible box');
    if (!quad.every(Number.isFinite)) throw this.stale('has an invalid box');
    const mean = (axis: number) => quad.reduce((sum, value, at) => (at % 2 === axis ? sum + value : sum), 0) / 4;
    return { x: mean(0), y: mean(1) };
  }

  async focusAndSelect(clear: boolean): Promise<void> {
    await this.ask('DOM.scrollIntoViewIfNeeded');
    await this.call(FOCUS_AND_SELECT, clear);
  }

  async setFiles(files: string[]): Promise<void> {
    await this.ask('DOM.setFileInputFiles', { files });
  }

  private async call(functionDeclaration: string, argument?: unknown): Promise<unknown> {
    const { object } = await this.ask<{ object?: { objectId?: string } }>('DOM.resolveNode');
    if (!object?.objectId) throw this.stale('is no longer available');
    const call = {
      objectId: object.objectId,
      functionDeclaration,
      arguments: [{ value: argument }],
      returnByValue: true,
    };
    return (await this.link.send<{ result: { value?: unknown } }>('Runtime.callFunctionOn', call, this.signal)).result
      .value;
  }

  private async ask<Result>(method: string, params = {}): Promise<Result> {
    try {
      return await this.link.send<Result>(method, { backendNodeId: this.backendNodeId, ...params }, this.signal);
    } catch (error) {
      if (ELEMENT_GONE.test(messageOf(error))) throw this.stale('is no longer available');
      if (ELEMENT_HIDDEN.test(messageOf(error))) throw this.stale('has no visible box');
      throw error;
    }
  }

  private stale(reason: string): BrowserAutomationError {
    return staleReference(`Element ${this.ref} ${reason}`);
  }
}

export function staleReference(message: string): BrowserAutomationError {
  return new BrowserAutomationError('STALE_REF', message, { suggestedAction: 'take_snapshot' });
}
