import { until } from '@velmor/shared/testing/until';
import type { Locator, Page } from 'playwright-core';

/** Drives the board editor in Chinese. */
export class BoardView {
  readonly editor: Locator;
  /** The canvas with the drawing. A second one on top of it receives the pointer events. */
  readonly canvas: Locator;

  constructor(private readonly page: Page) {
    this.editor = page.locator('[data-board-status]');
    this.canvas = this.editor.locator('canvas.static');
  }

  button(name: string): Locator {
    return this.editor.getByRole('button', { name, exact: true });
  }

  /** Opens the board like a click on a file in the conversation. */
  async open(path: string): Promise<void> {
    await this.page.evaluate(
      `dispatchEvent(new CustomEvent('browser:open-url-in-tab', { detail: ${JSON.stringify({ path })} }))`,
    );
  }

  /** Waits until the drawing has pixels of this colour. */
  async shows(colour: string): Promise<void> {
    await this.canvas.waitFor();
    await until(`${colour} on the canvas`, () => this.paints(colour));
  }

  async typeName(name: string): Promise<void> {
    const field = this.editor.getByRole('textbox', { name: '重命名画板文件' });
    await field.fill(name);
    await field.press('Enter');
  }

  reaches(status: 'saved' | 'conflict' | 'error'): Promise<void> {
    return this.page.locator(`[data-board-status="${status}"]`).waitFor();
  }

  chooseTool(tool: 'freedraw' | 'image' | 'rectangle' | 'text'): Promise<void> {
    return this.editor.locator('label', { has: this.page.getByTestId(`toolbar-${tool}`) }).click();
  }

  async canvasBox() {
    const box = await this.canvas.boundingBox();
    if (!box) throw new Error('The canvas is not shown.');
    return box;
  }

  /** Draws a small rectangle, which is then selected. */
  async drawBox(position: { x: number; y: number }): Promise<void> {
    await this.chooseTool('rectangle');
    const box = await this.canvasBox();
    const [x, y] = [box.x + position.x, box.y + position.y];
    const { mouse } = this.page;
    await mouse.move(x, y);
    await mouse.down();
    await mouse.move(x + 40, y + 40, { steps: 4 });
    await mouse.up();
  }

  /** Selects the pen and starts a stroke at this share of the canvas's height. */
  async beginStroke(height = 0.7): Promise<{ extend(): Promise<void>; end(): Promise<void> }> {
    await this.chooseTool('freedraw');
    const box = await this.canvasBox();
    const { mouse } = this.page;
    let x = box.x + box.width * 0.55;
    const y = box.y + box.height * height;
    await mouse.move(x, y);
    await mouse.down();
    const extend = () => {
      x += 40;
      return mouse.move(x, y + 10, { steps: 8 });
    };
    await extend();
    return { extend, end: () => mouse.up() };
  }

  async stroke(height?: number): Promise<void> {
    await (await this.beginStroke(height)).end();
  }

  /** Whether the drawing contains pixels of this colour, given as "#rrggbb". */
  paints(colour: string): Promise<boolean> {
    return this.canvas.evaluate((canvas, wanted) => {
      const { data } = canvas.getContext('2d').getImageData(0, 0, canvas.width, canvas.height);
      return new Uint32Array(data.buffer).includes(wanted);
    }, Buffer.from(`${colour.slice(1)}ff`, 'hex').readUInt32LE());
  }
}
