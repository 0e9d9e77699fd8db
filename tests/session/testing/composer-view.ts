import type { CDPSession, Locator, Page } from 'playwright-core';

/** A picture of one pixel, in Base64. */
export const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

const EDITOR = '[data-composer] [role="textbox"]';

interface Clipboard {
  text?: string;
  /** How many times the text stands on the clipboard. */
  repeat?: number;
  html?: string;
  /** Its content, or the size of one of zeros. */
  file?: { name: string; type: string; base64?: string; size?: number };
}

/** Gives the composer what an input method, the clipboard and the desktop's drag and drop would. */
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

  /** The editor's text as it is drawn: a line break at the end draws no line. A chip is its label in brackets. */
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

  /** By an event of its own: tests that run side by side would share the system's clipboard. */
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

  /** Drops files and folders of this machine before the editor's first character. */
  async dropAtStart(files: string[]): Promise<void> {
    const { x = 0, y = 0 } = (await this.editor.boundingBox()) ?? {};
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await this.debug.send('Input.dispatchDragEvent', { type, x: x + 8, y: y + 12, data });
    }
  }
}
