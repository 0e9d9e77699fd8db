import type { AgentSession } from '@velmor/shared/agent-server/session';
import jsQR from 'jsqr';
import type { Locator, Page } from 'playwright-core';
import { EventReader } from '../../../platform/agent-server/testing/event-reader.ts';
import { until } from '../../../shared/testing/until.ts';

interface Pairing {
  /** The address of the workspace's proxy on the local network. */
  address: string;
  token: string;
  workspaceId: string;
  name: string;
}

interface Pixels {
  width: number;
  height: number;
  pixels: string;
}

/** Reads the pairing link from a screenshot of the code, as a camera would. */
async function scan(code: Locator): Promise<Pairing> {
  const picture = (await code.screenshot({ animations: 'disabled' })).toString('base64');
  const { width, height, pixels } = await code.page().evaluate<Pixels>(pixelsOf(picture));
  const text = jsQR(Uint8ClampedArray.from(Buffer.from(pixels, 'base64')), width, height)?.data;
  if (!text?.startsWith('velmor://workspace/connect?v=1&')) throw new Error(`No pairing link: ${text}`);
  const values = new URL(text).searchParams;
  const value = (name: string) => values.get(name) ?? '';
  return {
    address: `http://${value('host')}:${value('port')}`,
    token: value('token'),
    workspaceId: value('workspaceId'),
    name: value('name'),
  };
}

/** Decodes the picture in the page. It is enlarged, because the reader needs more than one pixel for each dot. */
const pixelsOf = (picture: string) => `(async () => {
  const blob = await (await fetch('data:image/png;base64,${picture}')).blob();
  const image = await createImageBitmap(blob);
  const [width, height] = [image.width * 3, image.height * 3];
  const context = new OffscreenCanvas(width, height).getContext('2d');
  context.imageSmoothingEnabled = false;
  context.drawImage(image, 0, 0, width, height);
  const { data } = context.getImageData(0, 0, width, height);
  return { width, height, pixels: btoa(Array.from(data, (byte) => String.fromCharCode(byte)).join('')) };
})()`;

/** The phone app: a plain HTTP client of the workspace, on the local network or through the relay. */
export class PhoneApp {
  constructor(
    private readonly address: string,
    private readonly token: string,
  ) {}

  private get headers(): Record<string, string> {
    return { Authorization: `Bearer ${this.token}`, 'x-device-id': 'phone-1', 'x-device-name': 'My%20phone' };
  }

  async status(path = '/session'): Promise<number> {
    const answer = await fetch(this.address + path, { headers: this.headers });
    await answer.body?.cancel();
    return answer.status;
  }

  async call<Answer>(path: string, body?: object): Promise<Answer> {
    const method = body ? 'POST' : 'GET';
    const headers = { ...this.headers, 'Content-Type': 'application/json' };
    const answer = await fetch(this.address + path, { method, headers, body: JSON.stringify(body) });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${path}: ${answer.status} ${text}`);
    return text === '' ? (undefined as Answer) : JSON.parse(text);
  }

  sessions(): Promise<AgentSession[]> {
    return this.call('/session');
  }

  events(): Promise<EventReader> {
    return EventReader.open(`${this.address}/event`, { ...this.headers, Accept: 'text/event-stream' });
  }
}

/** Drives the sharing switch of a workspace and the dialog for its phones, in Chinese. */
export class SharingControls {
  constructor(
    private readonly page: Page,
    private readonly workspaceId: string,
  ) {}

  get dialog(): Locator {
    return this.page.getByRole('dialog', { name: '远程操作台' });
  }

  get toggle(): Locator {
    return this.page.getByRole('menuitemcheckbox', { name: '共享工作台' });
  }

  async openMenu(): Promise<void> {
    const workspace = this.page.locator(`[data-workspace-id="${this.workspaceId}"]`);
    await workspace.getByRole('button').first().hover();
    await workspace.getByRole('button', { name: '工作区选项' }).click();
  }

  async switch(on: boolean): Promise<void> {
    await this.openMenu();
    await this.toggle.and(this.page.locator(`[aria-checked="${!on}"]`)).click();
    await this.toggle.and(this.page.locator(`[aria-checked="${on}"][aria-busy="false"]`)).waitFor();
    await this.page.keyboard.press('Escape');
  }

  /** Opens the dialog and shows the code. */
  async openConsole(): Promise<void> {
    await this.openMenu();
    await this.page.getByRole('menuitem', { name: '远程操作台' }).click();
    await this.dialog.getByText('远程已就绪').waitFor();
    await this.dialog.getByRole('button', { name: '连接详情' }).click();
  }

  scan(): Promise<Pairing> {
    return scan(this.dialog.getByRole('figure').locator('div'));
  }

  /** Waits for a code with another token than this one. */
  scanAfter(token: string): Promise<Pairing> {
    return until('another code', async () => {
      // The code disappears while the agent server restarts, possibly during the screenshot.
      const pairing = await this.scan().catch(() => null);
      return pairing?.token !== token && pairing;
    });
  }
}
