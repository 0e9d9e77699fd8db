import type { FilePart, MessagePart } from '@velmor/shared/agent-server/message';
import { MAX_IMAGE_BYTES } from '@velmor/shared/agent-server/prompt';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { isInUploadsFolder } from '@velmor/shared/uploads-folder';
import { realPathInside } from '../../files/confinement.ts';
import { decodeText } from '../../files/text-encoding.ts';
import type { Image } from '../../store/session-records.ts';
import { cutEnd } from '../cut-text.ts';
import { locate, readsUnasked } from '../permissions/permits.ts';
import { appNote, type UserMessage } from '../providers/model-protocol.ts';
import type { RunScope } from '../run-scope.ts';
import { imageOf, readPlainFile, seesImages } from '../tools/files/file-content.ts';
import { storeUpload } from './uploads.ts';

const MAX_INLINED_BYTES = 64 * 1024;
const MAX_SHOWN_URL_CHARACTERS = 2000;

const ATTACHMENT_MARKER = /<!--vl-attachment path="([^"]*)" filename="([^"]*)" mime="[^"]*"-->/g;
const MCP_MARKER = /<!--vl-mcp name="[^"]*"-->/g;

interface Content {
  text: string;
  image?: Image;
}

/** A stored user message as the model gets it: paths in place of the pages' markers, and the attached files. */
export function userContent(scope: RunScope, { info, parts }: SessionMessage): UserMessage {
  const trusted = scope.store.promptWishes(scope.sessionID, info.id)?.trusted ?? false;
  const contents = parts.map((part) => contentOf(scope, part, trusted));
  return {
    role: 'user',
    text: contents.flatMap(({ text }) => text || []).join('\n') || '(empty message)',
    images: contents.flatMap(({ image }) => image ?? []),
  };
}

function contentOf(scope: RunScope, part: MessagePart, trusted: boolean): Content {
  if (part.type === 'file') return attachmentOf(scope, part, trusted);
  if (part.type === 'agent') return { text: appNote(`Use the subagent tool with the agent "${part.name}" for this.`) };
  if (part.type !== 'text') return { text: '' };
  // Markers may be directly next to words and to each other.
  const text = part.text.replace(ATTACHMENT_MARKER, (_, url, filename) => ` ${namedPath(url, filename)} `);
  return { text: withCommandBody(scope, text.replace(MCP_MARKER, '').trim()) };
}

/** Office documents and archives have only their marker, so the name that the user knows must be beside the path. */
function namedPath(url: string, filename: string): string {
  const path = pathOf(decoded(url));
  return isInUploadsFolder(path) ? `${path} (original name ${JSON.stringify(decoded(filename))})` : path;
}

/** "/name rest" becomes the command's body, with the rest in place of `$ARGUMENTS` or after it. */
function withCommandBody({ configuration }: RunScope, text: string): string {
  const [, name, rest = ''] = /^\/(\S+)\s*(.*)$/s.exec(text) ?? [];
  const body = configuration.commands.find((command) => command.name === name)?.body;
  if (!body) return text;
  return body.includes('$ARGUMENTS') ? body.split('$ARGUMENTS').join(rest) : `${body}\n\n${rest}`.trim();
}

/** A copy in the uploads folder has a random name, so the model also gets the one that the user knows. */
function attachmentOf(scope: RunScope, { url, filename, mime }: FilePart, trusted: boolean): Content {
  if (/^https?:/i.test(url)) {
    const image = mime.startsWith('image/') && seesImages(scope) ? { url } : undefined;
    return { text: `[Attached: ${cutEnd(url, MAX_SHOWN_URL_CHARACTERS)}]`, image };
  }
  const inline = /^data:/i.test(url);
  const name = inline ? filename : pathOf(url);
  const bytes = inline ? bytesOfDataUrl(url) : bytesOfFile(scope, name, trusted);
  const image = bytes && seesImages(scope) ? imageOf(bytes) : undefined;
  // The text before it names the path of the user's own file, of which this may be a smaller copy.
  if (image) return { text: `[Attached image: ${isInUploadsFolder(name) ? filename : name}]`, image };
  const text = bytes && bytes.length <= MAX_INLINED_BYTES ? decodeText(bytes) : undefined;
  if (text === undefined) {
    // With a path, the agent can open the file with a tool, or let another agent look at it.
    const path = (inline && bytes ? storeUpload(scope, bytes, filename) : undefined) ?? name;
    const original = isInUploadsFolder(path) ? ` ${JSON.stringify(filename)}` : '';
    return { text: `[Attached file${original}, content not included: ${path}]` };
  }
  const original = isInUploadsFolder(name) ? ` original-name=${JSON.stringify(filename)}` : '';
  return {
    text: `<attached-file name=${JSON.stringify(name)}${original}>\n${scope.withoutSecrets(text)}\n</attached-file>`,
  };
}

/** A phone can send any path. Files that need a permission are left to the read tool, which asks for it. */
function bytesOfFile(scope: RunScope, path: string, trusted: boolean): Buffer | undefined {
  try {
    const place = locate(scope, path);
    const inWorkspace = realPathInside(scope.folder.workspace, place.real) !== undefined;
    return trusted || (inWorkspace && readsUnasked(scope, place)) ? readPlainFile(place, MAX_IMAGE_BYTES) : undefined;
  } catch {
    // Gone since, or too large: the model gets its path.
    return undefined;
  }
}

function bytesOfDataUrl(url: string): Buffer {
  const comma = url.indexOf(',');
  const data = url.slice(comma + 1);
  return /;base64$/i.test(url.slice(0, comma)) ? Buffer.from(data, 'base64') : Buffer.from(decoded(data));
}

/** In a URL, a drive letter follows an additional slash. */
function pathOf(url: string): string {
  return decoded(url.replace(/^(app)?file:\/\//i, '')).replace(/^\/(?=[a-z]:\/)/i, '');
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
