/*
 * Compares the names declared in `shared/actions` with what the host really does. Actions are
 * checked by running the registration and recording each handler, messages by searching the text
 * of the host's sources. Both tests get the declared names from `declared`, which parses the
 * files.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createDesktopShell } from '@velmor/desktop-shell';
import { parseAst } from 'rolldown/parseAst';
import { expect, test, vi } from 'vitest';
import { ActionDispatcher } from '../../packages/main/core/channel/action-dispatcher.ts';
import { testFolder } from '../../packages/main/core/testing/test-folder.ts';
import { registerModules } from '../../packages/main/entry.ts';

const HOST_FOLDER = fileURLToPath(new URL('../../packages/main', import.meta.url));
const DECLARATIONS = fileURLToPath(new URL('../../shared/actions', import.meta.url));

/** The MCP page of the chat mode calls these. The host does not implement them, so the page shows an empty list. */
const UNSERVED = ['getMyMcpList', 'installMcp', 'removeMcp', 'getMcpSetting', 'updateAllMcp', 'updateMcp'];

test('every action that a page can ask for has exactly one handler in the host', () => {
  // The spy sits on the prototype and must be in place before the modules register, so that it
  // sees the calls of an instance created later. It still calls the real method.
  const register = vi.spyOn(ActionDispatcher.prototype, 'on');
  registerModules(
    createDesktopShell({
      name: 'Velmor',
      version: '1.0.0',
      appFolder: HOST_FOLDER,
      userDataFolder: testFolder(),
      bridge: '',
      bridgeSettings: {},
      channelsFromPages: [],
    }),
  );

  // The unserved names count as served. If the host gains a handler for one of them, that name
  // shows up under `handledTwice` and has to leave the list.
  const served = [...register.mock.calls.map(([action]) => String(action)), ...UNSERVED];
  const actions = declared('Actions');

  // A failure names the offending entries. In ['a', 'b', 'a'] the last 'a' has index 2 but is
  // first found at 0, so it is reported as a duplicate.
  expect({
    withoutHandler: actions.filter((action) => !served.includes(action)),
    handledTwice: served.filter((action, index) => served.indexOf(action) !== index),
    undeclared: served.filter((action) => !actions.includes(action)),
    declaredTwice: actions.filter((action, index) => actions.indexOf(action) !== index),
  }).toEqual({ withoutHandler: [], handledTwice: [], undeclared: [], declaredTwice: [] });
});

test('every message that a page can wait for is sent somewhere in the host', () => {
  // Tests, benches and build folders are left out, because a name that occurs only there is not
  // sent by the host.
  const sources = readdirSync(HOST_FOLDER, { recursive: true, encoding: 'utf8' })
    .filter(
      (file) =>
        file.endsWith('.ts') && !/\.(test|bench)\.ts$|(^|\/)(node_modules|testing|build|build-dev)\//.test(file),
    )
    .map((file) => readFileSync(join(HOST_FOLDER, file), 'utf8'))
    .join('\n');

  // A quoted name directly after `.on(` is a listener and does not count. Any other occurrence in
  // single quotes does.
  const sent = declared('Messages').filter((name) => new RegExp(`(?<!\\.on\\(\\s*)'${name}'`).test(sources));

  expect(sent).toEqual(declared('Messages'));
});

/** The names in the tables of "shared/actions", which exist only as types. */
function declared(kind: 'Actions' | 'Messages'): string[] {
  // A table is an interface whose name ends with the kind, exported or not. A quoted key such as
  // 'app:setTheme' is a literal, a bare one such as logout an identifier.
  return readdirSync(DECLARATIONS)
    .flatMap((file) => parseAst(readFileSync(join(DECLARATIONS, file), 'utf8'), { lang: 'ts' }).body)
    .map((statement) => (statement.type === 'ExportNamedDeclaration' ? statement.declaration : statement))
    .flatMap((table) =>
      table?.type === 'TSInterfaceDeclaration' && table.id.name.endsWith(kind) ? table.body.body : [],
    )
    .flatMap((entry) => (entry.type === 'TSPropertySignature' ? [entry.key] : []))
    .map((key) => (key.type === 'Literal' ? String(key.value) : key.type === 'Identifier' ? key.name : ''));
}
