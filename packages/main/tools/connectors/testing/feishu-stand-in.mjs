// A stand-in for the Feishu CLI, for tests. The file "login" beside it says that the user has logged in: a test
// creates it in place of the browser. With the file "no-tools" its MCP server lists none. With the file "keyring" the
// login can be read only over the session bus, and with "locked" it cannot be ended.
import { existsSync, rmSync } from 'node:fs';
import { createInterface } from 'node:readline';

const login = new URL('login', import.meta.url);
const { APP_ID, APP_SECRET, DBUS_SESSION_BUS_ADDRESS } = process.env;
/** @param {string} name */
const has = (name) => existsSync(new URL(name, import.meta.url));
const isLoggedIn = () => has('login') && (!has('keyring') || DBUS_SESSION_BUS_ADDRESS !== undefined);

const commands = {
  whoami: () => console.log(`\u001b[32m📱 App ID:\u001b[0m ${APP_ID}\nAccessToken Expired: ${!isLoggedIn()}`),
  logout: () => (has('locked') ? process.exit(1) : rmSync(login, { force: true })),
  login() {
    console.log(`See https://example.com/help or open http://localhost:3000/authorize?client_id=${APP_ID}`);
    setInterval(() => has('login') && process.exit(0), 20);
  },
  mcp: () => createInterface({ input: process.stdin }).on('line', answer),
};

/** @param {string} line */
function answer(line) {
  const { id, method, params } = JSON.parse(line);
  const serverInfo = { name: 'stand-in', version: '0.5.1' };
  const hasTools = !has('no-tools');
  /** @type {Record<string, object>} */
  const results = {
    initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo },
    'tools/list': { tools: hasTools ? [{ name: 'me', inputSchema: { type: 'object' } }] : [] },
    'tools/call': { content: [{ type: 'text', text: `${APP_ID} with a secret of ${APP_SECRET?.length} characters` }] },
  };
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }));
}

commands[/** @type {keyof typeof commands} */ (process.argv[2])]();
