/*
 * Checks the way from a composed prompt to the request for the model, and the title taken from a
 * prompt. Local files are expected as a marker in the text and, if their content can go inline,
 * also as a file part. The request tests add what depends on the target: the model ID without its
 * provider, a note for models that cannot see images, and the chosen MCP server, which must be
 * ready.
 */
import type { ModelProvider } from '@velmor/shared/actions/work';
import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { describe, expect, it } from 'vitest';
import { type EditorPart, trimEditorParts } from './editor-parts.ts';
import { buildPromptRequest, editorPartsToPromptParts, type PromptTarget } from './prompt-assembly.ts';
import { sessionTitleFromPrompt } from './session-title.ts';

const text = (value: string) => ({ type: 'text', text: value }) as const;
const marker = (path: string, filename: string, mime: string) => formatAttachmentMarker({ path, filename, mime });
const IMAGE: EditorPart = { type: 'file', path: '/w/a.png' };

describe('the parts of a prompt', () => {
  // The second column is the type reported for the file. JSON becomes plain text, and # is escaped
  // because it would otherwise start a URL fragment; the office file, the archive and the video
  // are recorded only.
  it.each([
    ['/w/a b.PNG', undefined, 'file:///w/a%20b.PNG', 'image/png', true],
    ['C:\\Users\\a#1.json', 'application/json', 'file:///C:/Users/a%231.json', 'text/plain', true],
    ['\\\\srv\\share\\Makefile', undefined, 'file://srv/share/Makefile', 'text/plain', true],
    ['/w/a.docx', 'application/vnd.openxmlformats-officedocument.x', 'file:///w/a.docx', 'text/plain', false],
    ['/w/a.7z', 'application/x-whatever', 'file:///w/a.7z', 'application/x-7z-compressed', false],
    ['/w/a.mp4', 'video/mp4', 'file:///w/a.mp4', 'video/mp4', false],
  ])('%s (%s) is recorded as %s, %s; sent as a file: %s', (path, known, url, mime, sent) => {
    const filename = path.split(/[\\/]/).at(-1) ?? '';
    expect(editorPartsToPromptParts([{ type: 'file', path, mime: known }]).parts).toEqual([
      text(marker(url, filename, mime)),
      ...(sent ? [{ type: 'file', url, filename, mime }] : []),
    ]);
  });

  // The folder's marker joins the texts on both sides, so three parts become one. The data URL has
  // no local path and hence no marker.
  it('keeps a folder inside the text, and splits the text at an agent or a file without a path', () => {
    const data = 'data:image/png;base64,AA';
    expect(
      editorPartsToPromptParts([
        text('in '),
        { type: 'directory', path: '/w/docs/' },
        text(' ask '),
        { type: 'agent', name: 'plan' },
        { type: 'file', path: data, label: 'shot.png' },
        text('!'),
      ]),
    ).toEqual({
      parts: [
        text(`in ${marker('file:///w/docs/', 'docs', 'inode/directory')} ask `),
        { type: 'agent', name: 'plan' },
        { type: 'file', url: data, filename: 'shot.png', mime: 'image/png' },
        text('!'),
      ],
      imageFileUrls: [data],
    });
  });

  it.each([
    ['/w/copy.png', 'image/png'],
    ['/w/copy.jpg', 'image/jpeg'],
  ])('sends the copy %s of a picture as %s', (copy, mime) => {
    // The type follows the copy, while the marker and the file name stay those of the original.
    const picture = { type: 'file', path: '/w/a.bmp', pictureForModel: copy } as const;
    expect(editorPartsToPromptParts([picture]).parts).toEqual([
      text(marker('file:///w/a.bmp', 'a.bmp', 'image/bmp')),
      { type: 'file', url: `file://${copy}`, filename: 'a.bmp', mime },
    ]);
  });

  it('trims only the two ends', () => {
    // The blank first text goes entirely, while the text between the pictures keeps both its
    // spaces.
    expect(trimEditorParts([text('\n '), IMAGE, text(' a '), IMAGE, text(' b \n')])).toEqual([
      IMAGE,
      text(' a '),
      IMAGE,
      text(' b'),
    ]);
    expect(trimEditorParts([text(' \n')])).toEqual([]);
  });
});

describe('buildPromptRequest', () => {
  // The provider's ID differs in case from the prefix of its models, and one model ID has a second
  // slash that must stay.
  const providers = [
    { id: 'Router', models: [{ id: 'router/a/blind' }, { id: 'router/sees', supportsImage: true }] },
  ] as ModelProvider[];
  const target = (model: string, more?: Partial<PromptTarget>): PromptTarget => ({
    client: null,
    workspaceId: 'ws',
    model: { provider: model.split('/')[0] ?? '', model, displayName: '' },
    providers,
    ...more,
  });
  // An Error as `tools` makes the request for the tools fail when it is called; other values come
  // back as the list.
  const mcpClient = (status: string, tools: unknown) => ({
    listMcpStatus: async () => ({ data: [{ name: 'db', status: { status } }] }),
    listMcpToolIds: async () => (tools instanceof Error ? Promise.reject(tools) : { output: { tools } }),
  });
  const MCP: EditorPart = { type: 'mcp', name: 'db' };

  // A model that its provider does not list counts as blind, but one of an unknown provider gets
  // no note.
  it.each([
    ['router/a/blind', 'a/blind', true],
    ['router/unlisted', 'unlisted', true],
    ['router/sees', 'sees', false],
    ['bare', 'bare', false],
  ])('sends %s as %s; tells it that it cannot see the image: %s', async (model, modelID, noted) => {
    const body = await buildPromptRequest([IMAGE], target(model));
    expect(body?.model?.modelID).toBe(modelID);
    expect(body?.system?.endsWith('禁止凭空猜测图片内容：\nfile:///w/a.png') ?? false).toBe(noted);
  });

  it('names a ready MCP server in the last part and after the image note', async () => {
    // The blank and the number must not reach the system text as tool IDs.
    const client = mcpClient('connected', ['db_query', ' ', 7]);
    const body = await buildPromptRequest([IMAGE, MCP], target('router/a/blind', { client, agent: 'plan' }));
    expect(body?.agent).toBe('plan');
    expect(body?.parts.at(-1)).toEqual(text('<!--vl-mcp name="db"-->'));
    expect(body?.system).toMatch(/a\.png\n\nFor the current .* server "db"\. Use .* IDs: \["db_query"\]\. In Code/);
    expect(await buildPromptRequest([MCP], target('bare', { client }))).toBeNull();
  });

  // No client, a failed server, an empty tool list and a failed request for it end in the same
  // error.
  it.each([null, mcpClient('failed', ['a']), mcpClient('connected', []), mcpClient('connected', new Error('down'))])(
    'refuses an MCP server that is not ready (%#)',
    async (client) => {
      await expect(buildPromptRequest([text('hi'), MCP], target('bare', { client }))).rejects.toThrow('「db」尚未就绪');
    },
  );
});

// A removed marker still separates words, as "up" and "now" show. A command alone gives its
// display name; before other text it is dropped. The last prompt has 31 characters and is cut
// after 30; its emoji takes two UTF-16 units, so a cut at 30 units would split it.
it.each([
  [`${marker('a', 'a', 'a')}sum\n\n up${marker('b', 'b', 'b')}now<!--vl-mcp name="db"-->`, 'sum up now'],
  [marker('a', 'a', 'a'), undefined],
  ['/pdf', 'PDF 工具'],
  ['/pdf merge these', 'merge these'],
  ['x'.repeat(30), 'x'.repeat(30)],
  [`${'x'.repeat(29)}😀y`, `${'x'.repeat(29)}😀...`],
])('titles the prompt %j %j', (prompt, title) => {
  expect(sessionTitleFromPrompt({ parts: [text(prompt)] }, [{ name: 'pdf', displayName: 'PDF 工具' }])).toBe(title);
});
