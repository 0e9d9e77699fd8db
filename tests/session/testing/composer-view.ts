import type { CDPSession, Locator, Page } from 'playwright-core';

/** A picture of one pixel, in Base64. */
export const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

const EDITOR = '[data-composer] [role="textbox"]';

interface Clipboard {
  text?: string;
  /** How many times the text stands on the clipboard. */
  repeat?: number;
  html?: string;
  /** The content of a file, or its size when it contains only zeros. */
  file?: { name: string; type: string; base64?: string; size?: number };
}

/** Simulates the input that comes from an input method, the clipboard or the desktop's drag and drop. */
export class ComposerView {
  readonly editor: Locator;

  private constructor(
    private readonly page: Page,
    private readonly debug: CDPSession,
  ) {
    this.editor = page.locator(EDITOR);
  }

  static async of(page: Page): Promise<ComposerView> {
    return new ComposerView(page, await page.context().newCDPSession(page));
  }

  /**
   * The editor's text as it is shown: a line break at the end has no line of its own. A chip is written as its label in
   * brackets.
   */
  async content(): Promise<string> {
    const content = await this.page.evaluate<string>(`[...document.querySelector('${EDITOR}').childNodes]
      .map((node) => node.nodeName === 'BR' ? '\\n' : node.data ?? '[' + node.dataset.mentionLabel + ']').join('')`);
    return content.replaceAll('\u00a0', ' ').replace(/\ufeff|\n$/g, '');
  }

  /** Starts a composition. `keyboard.insertText` ends it. */
  async compose(text: string): Promise<void> {
    await this.debug.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }

  async pressWhileComposing(key: string): Promise<void> {
    await this.debug.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, code: key, windowsVirtualKeyCode: 229 });
  }

  /** What the editor itself puts on the clipboard for the selected text, by type. Sends an event, like `paste`. */
  async copy(): Promise<Record<string, string>> {
    return this.page.evaluate(`(() => {
      const clipboardData = new DataTransfer();
      document.activeElement.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
      return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]));
    })()`);
  }

  /** Sends an event instead of using the system's clipboard, which parallel tests would share. */
  async paste(clipboard: Clipboard): Promise<void> {
    await this.page.evaluate(`(({ text, repeat = 1, html, file }) => {
      const clipboardData = new DataTransfer();
      if (text) clipboardData.setData('text/plain', text.repeat(repeat));
      if (html) clipboardData.setData('text/html', html);
      if (file) {
        const bytes = file.size ? new Uint8Array(file.size) : Uint8Array.from(atob(file.base64), (c) => c.charCodeAt(0));
        clipboardData.items.add(new File([bytes], file.name, file));
      }
      document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    })(${JSON.stringify(clipboard)})`);
  }

  /** Pastes files and folders of this machine. Only a drop can give them to the page. */
  async pasteFromDisk(files: string[]): Promise<void> {
    await this.page.evaluate(`addEventListener('drop', (event) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      const clipboardData = new DataTransfer();
      for (const file of event.dataTransfer.files) clipboardData.items.add(file);
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.querySelector('${EDITOR}').dispatchEvent(paste);
    }, { capture: true, once: true })`);
    await this.dropAtStart(files);
  }

  /** The events of an editor that keeps the focus while the user is in another window. A test's window never leaves. */
  async changeWindow(event: 'focusin' | 'focusout'): Promise<void> {
    await this.editor.dispatchEvent(event);
  }

  /** Drops files and folders of this machine, or a text, at the editor's first characters. */
  async dropAtStart(files: string[], text?: string): Promise<void> {
    const { x = 0, y = 0 } = (await this.editor.boundingBox()) ?? {};
    const items = text === undefined ? [] : [{ mimeType: 'text/plain', data: text }];
    const data = { items, files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await this.debug.send('Input.dispatchDragEvent', { type, x: x + 8, y: y + 12, data });
    }
  }
}
