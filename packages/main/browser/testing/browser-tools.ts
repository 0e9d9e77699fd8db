import { fileURLToPath } from 'node:url';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { WAIT_LIMIT_MS } from '../../../../shared/testing/until.ts';

const TOOL_SERVER = fileURLToPath(new URL('../../resouces/browser/velmor-browser-mcp', import.meta.url));

type Arguments = Record<string, unknown>;

/** The built tool server, started as the agent server starts it, with the test in the place of the model. */
export class BrowserTools {
  private constructor(
    readonly client: Client,
    readonly pid: number,
  ) {}

  static async start(gatewayVariables: Record<string, string>, workspace: string): Promise<BrowserTools> {
    const env = { ...gatewayVariables, PWD: workspace };
    const transport = new StdioClientTransport({ command: process.execPath, args: [TOOL_SERVER], cwd: workspace, env });
    const client = new Client({ name: 'test', version: '1' });
    await client.connect(transport);
    return new BrowserTools(client, Number(transport.pid));
  }

  /** Fails with the text that the model would get for a failure. The arguments may name the `caller` as the agent server does. */
  async call(
    name: string,
    { caller, ...args }: Arguments & { caller?: Record<string, unknown> },
    signal?: AbortSignal,
  ): Promise<{ text: string; image?: Buffer }> {
    // The client's own limit is a minute, which the first tab's browser may need to start on a busy machine.
    const options = { signal, timeout: WAIT_LIMIT_MS };
    const answer = await this.client.callTool({ name, arguments: args, _meta: caller }, undefined, options);
    const { content, isError } = CallToolResultSchema.parse(answer);
    const text = content.map((entry) => (entry.type === 'text' ? entry.text : '')).join('');
    if (isError) throw new Error(text);
    const image = content.find((entry) => entry.type === 'image');
    return { text, image: image && Buffer.from(image.data, 'base64') };
  }

  async open(url: string): Promise<ToolPage> {
    const { pageHandle, tab } = JSON.parse((await this.call('open', { url, presentation: 'automation' })).text);
    return new ToolPage(this, pageHandle, tab.id);
  }
}

/** One tab that the tool server holds. Elements are named as the latest outline writes them: 'button "Send"'. */
export class ToolPage {
  outline = '';

  constructor(
    private readonly tools: BrowserTools,
    readonly pageHandle: string,
    readonly tabId: string,
  ) {}

  call(name: string, args: Arguments = {}, signal?: AbortSignal) {
    return this.tools.call(name, { pageHandle: this.pageHandle, ...args }, signal);
  }

  async snapshot(): Promise<string> {
    this.outline = (await this.call('snapshot')).text;
    return this.outline;
  }

  async waitFor(text: string): Promise<string> {
    this.outline = (await this.call('wait_for', { text, timeoutMs: 30_000 })).text;
    return this.outline;
  }

  ref(element: string): string {
    const line = this.outline
      .split('\n')
      .find((each) => each.trimStart().startsWith(element) && each.includes('[ref='));
    const ref = /\[ref=(\w+)]$/.exec(line ?? '')?.[1];
    if (!ref) throw new Error(`No ${element} in:\n${this.outline}`);
    return ref;
  }

  click(element: string) {
    return this.call('click', { ref: this.ref(element) });
  }

  type(element: string, text: string, options: Arguments = {}) {
    return this.call('type', { ref: this.ref(element), text, ...options });
  }
}
