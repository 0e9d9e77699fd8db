/*
 * Turns the parts of the prompt editor into the body of a request to the agent server.
 * editorPartsToPromptParts builds the message parts and picks out the URLs of the images among
 * them. buildPromptRequest then adds the model, the agent and, as system text, notes about images
 * that the model cannot see and about the chosen MCP server. That server is asked for its status
 * and tools first, so a prompt that names it can fail before a body is returned.
 */
import type { ModelProvider, SelectedModel } from '@velmor/shared/actions/work';
import type { PromptBody, PromptPart } from '@velmor/shared/agent-server/prompt';
import { DIRECTORY_MIME, formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { fieldsOf } from '@velmor/shared/is-record';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { pathBaseName, toFileUrl } from '../../../shell/base/local-paths.ts';
import { textList } from '../../../shell/base/text-values.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { guessAttachmentMime, isInlinePreviewable } from './attachment-mime.ts';
import type { EditorPart } from './editor-parts.ts';

interface McpClient {
  listMcpStatus(workspaceId: string, directory?: string): Promise<unknown>;
  listMcpToolIds(workspaceId: string, server: string, directory?: string): Promise<unknown>;
}

/** The session that a prompt is sent to, and the model and agent that answer it. */
export interface PromptTarget {
  client: McpClient | null;
  workspaceId: string | null;
  /** The session's working folder; none for a session that does not exist yet. */
  directory?: string | null;
  model: SelectedModel | null;
  providers: readonly ModelProvider[];
  agent?: string;
}

/**
 * A Windows path such as C:\docs is not mistaken for a URL, because only the listed schemes match
 * and a drive letter is none of them.
 */
const URL_SCHEME = /^(?:data|https?|appfile|file|blob):/i;

/** Gives null when there is nothing to send, and fails when the chosen MCP server is not ready. */
export async function buildPromptRequest(
  editorParts: readonly EditorPart[],
  target: PromptTarget,
): Promise<PromptBody | null> {
  const { parts, imageFileUrls } = editorPartsToPromptParts(editorParts);
  // An mcp part adds nothing to these parts, so a prompt that holds only an MCP server ends here
  // with null, before the server is asked.
  if (parts.length === 0) return null;
  // A selection that lacks its provider or its model counts as none: the body then names no model,
  // and no image note is written.
  const model = target.model?.provider && target.model.model ? target.model : null;

  const notes: string[] = [];
  if (imageFileUrls.length > 0 && model && !takesImages(model, target.providers)) notes.push(imageNote(imageFileUrls));

  const server = editorParts.find((part) => part.type === 'mcp')?.name;
  if (server !== undefined) {
    const marker = formatMcpMarker(server);
    const toolIds = marker === '' ? [] : await readyToolIds(server, target);
    if (toolIds.length === 0) throw new Error(i18n.t('composer.mcpNotReady', { name: server }));
    parts.push({ type: 'text', text: marker });
    notes.push(mcpNote(server, toolIds));
  }

  const body: PromptBody = { parts };
  // Cuts the text up to the first slash: p/m gives m and a/b/c gives b/c. An id without a slash
  // stays whole, since indexOf gives -1 and the slice starts at 0.
  if (model) body.model = { providerID: model.provider, modelID: model.model.slice(model.model.indexOf('/') + 1) };
  if (target.agent) body.agent = target.agent;
  if (notes.length > 0) body.system = notes.join('\n\n');
  return body;
}

/** Local files and folders become markers in the text; a file that a model can read also becomes a file part. */
export function editorPartsToPromptParts(editorParts: readonly EditorPart[]): {
  parts: PromptPart[];
  imageFileUrls: string[];
} {
  const parts: PromptPart[] = [];
  const addText = (text: string) => {
    const last = parts.at(-1);
    // Texts and markers that follow each other grow one part: "read ", a local file sent only as a
    // marker and " now" give a single text. The part changed here was made in this function, so
    // the editor's own parts stay as they are.
    if (last?.type === 'text') last.text += text;
    else if (text !== '') parts.push({ type: 'text', text });
  };

  for (const part of editorParts) {
    if (part.type === 'text') addText(part.text);
    else if (part.type === 'agent') parts.push({ type: 'agent', name: part.name });
    else if (part.type === 'directory') {
      const filename = pathBaseName(part.path);
      addText(formatAttachmentMarker({ path: toFileUrl(part.path), filename, mime: DIRECTORY_MIME }));
    } else if (part.type === 'file') {
      const filename = part.label || pathBaseName(part.path) || 'file';
      const mime = guessAttachmentMime({ name: filename, type: part.mime });
      const local = part.path !== '' && !URL_SCHEME.test(part.path);
      const url = local ? toFileUrl(part.path) : part.url || part.path;
      if (local) addText(formatAttachmentMarker({ path: url, filename, mime }));
      // The copy replaces the original only in the file part; the marker of a local file still
      // names the original path.
      if (part.pictureForModel) {
        const copy = part.pictureForModel;
        parts.push({ type: 'file', url: toFileUrl(copy), filename, mime: guessAttachmentMime(copy) });
      } else if (!local || isInlinePreviewable(mime, filename)) parts.push({ type: 'file', url, filename, mime });
    }
  }
  const imageFileUrls = parts.flatMap((part) =>
    part.type === 'file' && part.mime.startsWith('image/') ? part.url : [],
  );
  return { parts, imageFileUrls };
}

/** The models of a provider that the host does not list are assumed to take images. */
function takesImages(model: SelectedModel, providers: readonly ModelProvider[]): boolean {
  // Provider ids match in any letter case, but the model id must equal the full selected one,
  // including the prefix that buildPromptRequest cuts off. A listed provider without that model
  // counts as taking no images.
  const provider = providers.find(({ id }) => id.toLowerCase() === model.provider.toLowerCase());
  return !provider || provider.models.some(({ id, supportsImage }) => id === model.model && supportsImage);
}

/** Empty when the server is not connected or cannot be asked: the user gets the same advice in each case. */
async function readyToolIds(server: string, { client, workspaceId, directory }: PromptTarget): Promise<string[]> {
  if (!client || !workspaceId) return [];
  const folder = directory || undefined;
  const { data } = fieldsOf(await client.listMcpStatus(workspaceId, folder).catch(() => null));
  const servers = Array.isArray(data) ? data.map(fieldsOf) : [];
  // Tool ids are asked for only once the server is listed as connected; status is itself an object
  // that holds the status text.
  if (!servers.some(({ name, status }) => name === server && fieldsOf(status).status === 'connected')) return [];

  const { output } = fieldsOf(await client.listMcpToolIds(workspaceId, server, folder).catch(() => null));
  return textList(fieldsOf(output).tools).filter((id) => id.trim() !== '');
}

function imageNote(urls: readonly string[]): string {
  return [
    `[SYSTEM] 用户在本条消息中附带了 ${urls.length} 张图片，但当前选中的模型不支持视觉输入。`,
    '请使用 subagent 工具（agent: "image-agent", background: false）读取以下文件并获取文字描述，再据此回答用户问题。',
    '禁止凭空猜测图片内容：',
    ...urls,
  ].join('\n');
}

/**
 * JSON.stringify quotes the name and the ids, so a quote or line break inside one is escaped and
 * its end stays clear.
 */
function mcpNote(server: string, toolIds: readonly string[]): string {
  return [
    `For the current user request, the user explicitly selected MCP server ${JSON.stringify(server)}.`,
    `Use its tools to perform the requested work. Available tool IDs: ${JSON.stringify(toolIds)}.`,
    'In Code Mode, use the matching entries from the tool catalog. Do not use another MCP server for this request.',
    'Follow any skill explicitly selected in the same request.',
    'If the selected server cannot complete it, report that to the user. Follow all current tool permissions.',
  ].join(' ');
}
