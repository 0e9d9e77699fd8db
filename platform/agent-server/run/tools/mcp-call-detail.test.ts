/*
 * Checks what a user is shown when asked to permit a tool call. An outline of a page is noted
 * first, and the calls that follow are described with the element names found in it.
 */
import { expect, test } from 'vitest';
import type { McpTool } from '../../mcp/mcp-contract.ts';
import type { RunScope } from '../run-scope.ts';
import { detailOfCall, noteOutline } from './mcp-call-detail.ts';

/**
 * The first text only contains something that looks like a reference, inside its quotes. The
 * button really has it, so the button's name must win.
 */
const OUTLINE = `{"pageHandle":"pg_1","snapshotVersion":1}
StaticText "Cancel [ref=e_1_1]"
  button "Pay 900 €" [ref=e_1_1]`;

test('the user who is asked for a call reads its address or its input, and the name of the element', () => {
  const scope = {} as RunScope;
  const browser = { server: 'velmor-browser' } as McpTool;
  const other = { server: 'other' } as McpTool;
  noteOutline(scope, browser, OUTLINE);
  // A later result for the same page without an outline must not erase the names already noted.
  noteOutline(scope, browser, '{"pageHandle":"pg_1","clicked":"e_1_1"}');
  const cases: [McpTool, Record<string, unknown>, unknown][] = [
    [browser, { presentation: 'panel', url: 'https://a.test/' }, 'https://a.test/'],
    [browser, { pageHandle: 'pg_1', ref: 'e_1_1' }, 'button "Pay 900 €"'],
    [browser, { pageHandle: 'pg_1', ref: 'e_1_1', text: '1' }, { ref: 'button "Pay 900 €"', text: '1' }],
    [browser, { pageHandle: 'pg_2', ref: 'e_1_1' }, 'e_1_1'],
    [browser, { pageHandle: 'pg_1' }, undefined],
    [other, { url: 'https://a.test/', method: 'DELETE' }, { url: 'https://a.test/', method: 'DELETE' }],
    [other, {}, undefined],
  ];
  const shown = cases.map(([tool, input]) => {
    const { url, command } = detailOfCall(scope, tool, input);
    // A command that is JSON is parsed, so the comparison does not depend on its spacing.
    return url ?? (command?.startsWith('{') ? JSON.parse(command) : command);
  });
  expect(shown).toEqual(cases.map(([, , expected]) => expected));
});
