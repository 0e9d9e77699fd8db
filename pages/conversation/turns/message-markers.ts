import {
  type AttachmentSegment,
  formatAttachmentMarker,
  parseAttachmentMarkers,
} from '@velmor/shared/attachment-marker';
import { mcpMarkerPattern, stripMcpMarkers } from '@velmor/shared/mcp-marker';
import { isInUploadsFolder } from '@velmor/shared/uploads-folder';
import { pathCompareKey } from '../../session/model/artifacts/artifact-paths.ts';
import { parseSkillMentions } from '../../session/model/prompt/skill-mentions.ts';
import type { MessagePart } from '../../session/model/runtime/message-model.ts';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { fileUrlOfPart } from '../model/file-addresses.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import { isPartVisible } from './part-blocks.ts';

const QUESTION_ANSWER = /^Answer to your question\s+(?:“([\s\S]+?)”|"([\s\S]+?)")\s*[:：]\s*([\s\S]+)$/;

/** Between the texts of a prompt when it is searched, so that no hit goes from one to the next. */
export const BETWEEN_PIECES = '\0';

/** `start` is the position among the prompt's searched texts. */
type PromptPiece = Extract<AttachmentSegment, { kind: 'attachment' }> | { kind: 'text'; text: string; start: number };

export interface MarkedMessage {
  /** The MCP server that the user chose. */
  mcp: string | undefined;
  /** One entry for each mention. */
  skills: WorkspaceSkill[];
  /** The parts without the MCP marker and the mentions. Attachment markers stay, and their files are left out. */
  body: MessagePart[];
  /** What the user copies: no markers, but the mentions. */
  visibleText: string;
  /** What the composer gets when the user sends the prompt again: the same text, with its attachment markers. */
  textToResend: string;
}

export function splitMessageMarkers(prompt: readonly MessagePart[], skills: readonly WorkspaceSkill[]): MarkedMessage {
  const parts = withoutMarkedFiles(prompt);
  const texts = textsOf(parts);
  const mentioned: WorkspaceSkill[] = [];
  const body = parts.map((part) => {
    if (part.type !== 'text') return part;
    const rest = takeMentions(stripMcpMarkers(part.text), skills);
    mentioned.push(...rest.skills);
    return { ...part, text: rest.text };
  });
  const visibleText = texts.map(withoutMarkers).filter(Boolean).join('\n');
  const textToResend = texts.map(stripMcpMarkers).join('\n').trim();
  return { mcp: lastMcpName(texts.join('\n')), skills: mentioned, body, visibleText, textToResend };
}

/** A prompt as its bubble shows it, and the texts in it that can be searched, by the part that they come from. */
export function readPrompt(visibleParts: readonly MessagePart[], skills: readonly WorkspaceSkill[]) {
  const prompt = splitMessageMarkers(visibleParts, skills);
  const questionAnswer = readQuestionAnswer(visibleParts, prompt.visibleText);
  const texts = questionAnswer
    ? [
        {
          partId: visibleParts[0]?.id ?? '',
          text: [questionAnswer.question, questionAnswer.answer].join(BETWEEN_PIECES),
        },
      ]
    : prompt.body.flatMap((part) => {
        if (part.type !== 'text') return [];
        const pieces = piecesOfPrompt(part.text).flatMap((piece) => (piece.kind === 'text' ? piece.text : []));
        return { partId: part.id, text: pieces.join(BETWEEN_PIECES) };
      });
  return { ...prompt, questionAnswer, texts };
}

export function isVisibleInBubble(part: MessagePart): boolean {
  if (part.type === 'session-diff') return true;
  return part.type === 'tool' ? !part.synthetic && !part.ignored : isPartVisible(part);
}

/** The attachments of a prompt's text, and the texts between them as they are shown. */
export function piecesOfPrompt(text: string): PromptPiece[] {
  const segments = parseAttachmentMarkers(text);
  let start = 0;
  return segments.map((segment, index) => {
    if (segment.kind === 'attachment') return segment;
    const piece = { ...segment, text: shownText(segment.text, segments[index - 1], segments[index + 1]), start };
    start += piece.text.length + BETWEEN_PIECES.length;
    return piece;
  });
}

/** Recognises the prompt that carries the user's answer to a question of the agent. */
export function readQuestionAnswer(visibleParts: readonly MessagePart[], visibleText: string) {
  const [part] = visibleParts;
  if (visibleParts.length !== 1 || part?.type !== 'text' || part.text.trim() !== visibleText) return undefined;
  const [, curly, straight = '', rawAnswer = ''] = QUESTION_ANSWER.exec(visibleText) ?? [];
  const [question, answer] = [(curly ?? straight).trim(), rawAnswer.trim()];
  return question && answer ? { question, answer } : undefined;
}

/**
 * A prompt sends an attached file twice: as a marker in its text, and as a file part that cuts the text in two there.
 * This leaves the markers, and joins the text again.
 */
export function withoutMarkedFiles(parts: readonly MessagePart[]): MessagePart[] {
  const marked = textsOf(parts)
    .flatMap(parseAttachmentMarkers)
    .flatMap((segment) => (segment.kind === 'attachment' ? segment.info : []));
  const paths = marked.map(({ path }) => pathKeyOf(path));
  const names = marked.map(({ filename }) => filename);
  const isMarked = (part: MessagePart | undefined) => {
    if (part?.type !== 'file') return false;
    const path = pathKeyOf(fileUrlOfPart(part));
    // For a large picture, a smaller copy was sent.
    return paths.includes(path) || (isInUploadsFolder(path) && names.includes(part.filename ?? ''));
  };

  const kept: MessagePart[] = [];
  for (const [index, part] of parts.entries()) {
    const last = kept.at(-1);
    if (isMarked(part)) continue;
    if (part.type === 'text' && last?.type === 'text' && isMarked(parts[index - 1])) {
      kept.splice(-1, 1, { ...last, text: last.text + part.text });
    } else kept.push(part);
  }
  return kept;
}

/** Turns the empty line between a text and a marker into a space, so that the chip stands inside the sentence. */
function joinAroundAttachment(text: string, side: 'before' | 'after'): string {
  if (side === 'before') {
    if (!text.endsWith('\n\n')) return text;
    const rest = text.slice(0, -2);
    return /\s$/.test(rest) ? rest : `${rest} `;
  }
  if (!text.startsWith('\n\n')) return text;
  const rest = text.slice(2);
  return /^\s/.test(rest) ? rest : ` ${rest}`;
}

export function textsOf(parts: readonly MessagePart[]): string[] {
  return parts.flatMap((part) => (part.type === 'text' ? part.text : []));
}

function shownText(text: string, previous?: AttachmentSegment, next?: AttachmentSegment): string {
  let shown = previous ? joinAroundAttachment(text, 'after') : text;
  if (next) shown = joinAroundAttachment(shown, 'before');
  return shown.replace(/^\n{2,}|(?<!\n)\n{2,}$/g, '\n');
}

function takeMentions(text: string, known: readonly WorkspaceSkill[]): { text: string; skills: WorkspaceSkill[] } {
  const skills: WorkspaceSkill[] = [];
  if (known.length === 0) return { text, skills };
  const pieces = parseAttachmentMarkers(text).map((segment, index) => {
    if (segment.kind === 'attachment') return formatAttachmentMarker(segment.info);
    const piece = segment.text;
    const mentions = parseSkillMentions(piece, known);
    if (!mentions) return piece;
    skills.push(...mentions.skills);
    if (mentions.text === '') return '';
    const leading = index === 0 ? '' : (/^\s*\n/.exec(piece)?.[0] ?? '');
    return leading + mentions.text + piece.slice(piece.trimEnd().length);
  });
  return { text: pieces.join(''), skills };
}

function withoutMarkers(text: string): string {
  const segments = parseAttachmentMarkers(stripMcpMarkers(text));
  return segments
    .map((segment) => (segment.kind === 'text' ? segment.text : ''))
    .join('')
    .trim();
}

function lastMcpName(text: string): string | undefined {
  const encoded = [...text.matchAll(mcpMarkerPattern)].at(-1)?.[1];
  try {
    return encoded && decodeURIComponent(encoded);
  } catch {
    // A marker that was typed by hand may hold a broken escape.
    return undefined;
  }
}

function pathKeyOf(pathOrUrl: string): string {
  return pathCompareKey(localPathOfAddress(pathOrUrl) || pathOrUrl);
}
