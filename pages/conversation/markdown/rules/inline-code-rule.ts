import { percentDecoded } from '@velmor/shared/percent-decoding';
import type { RendererRule } from 'markdown-it';
import { fileUrlToPath, isAbsolutePath, resolveAgainstBase } from '../../../shell/base/local-paths.ts';
import { escapeHtml } from '../../model/card-html.ts';
import { settingsOf } from './render-settings.ts';

const MAX_PATH_LENGTH = 2048;

const SKILL_REFERENCE = /^\/([a-z\d][\w.-]*)$/i;
const NOT_A_PATH = /^(?:https?:|data:|mailto:|appfile:|[-~])|[*?<>|{};$\0\r\n]/i;
const COMMAND_OPTION = /\s--?[a-z][a-z\d-]*(?:[\s=]|$)/i;
const EXTENSION = /\.([a-z\d][\w-]{0,15})$/i;

/** A bare name counts as a file only with one of these: "console.log" may be one, "user.name" is not. */
const KNOWN_EXTENSIONS = new Set(
  `7z avi base bash bin bmp c cpp cs css csv doc docx feather flac gif go gz h h5 h5ad hpp htm html ipynb java jpeg jpg
  js json jsonl jsx key kt log m4a markdown md mov mp3 mp4 odt parquet pdf pickle pkl png ppt pptx py rar rs rtf
  safetensors sh sql svg swift tar tgz tif tiff ts tsv tsx txt vboard wav webm webp xls xlsx xml yaml yml zip zsh`.split(
    /\s+/,
  ),
);

/** Inline code, or the place for a skill's chip. Code that may name a file is marked for the view to confirm. */
export const renderInlineCode: RendererRule = (tokens, index, _options, env) => {
  const { skills, enableLocalFileLinks, workingDir } = settingsOf(env);
  const text = tokens[index]?.content ?? '';
  const skillName = SKILL_REFERENCE.exec(text)?.[1];
  if (skillName && skills.some(({ name }) => name === skillName)) {
    return `<span data-markdown-skill-name="${escapeHtml(skillName)}"></span>`;
  }
  const path = enableLocalFileLinks ? localFileCandidate(text, workingDir) : null;
  return `<code${path ? ` data-local-file-candidate="${escapeHtml(path)}"` : ''}>${escapeHtml(text)}</code>`;
};

/** The absolute path that a piece of inline code may refer to. */
export function localFileCandidate(code: string, workingDir: string): string | null {
  const text = code.trim();
  if (text.length > MAX_PATH_LENGTH) return null;
  const isFileUrl = /^file:\/\//i.test(text);
  if (isFileUrl && percentDecoded(text) === undefined) return null;

  const path = isFileUrl ? fileUrlToPath(text) : text;
  const extension = EXTENSION.exec(path)?.[1];
  if (!extension || NOT_A_PATH.test(path) || COMMAND_OPTION.test(path)) return null;
  if (isAbsolutePath(path)) return path;

  const relative = path.replaceAll('\\', '/').replace(/^\.\//, '');
  if (!workingDir || relative.split('/').some((segment) => /^\.{0,2}$/.test(segment))) return null;
  const looksLikeFile = relative.includes('/') || KNOWN_EXTENSIONS.has(extension.toLowerCase());
  return looksLikeFile ? resolveAgainstBase(relative, workingDir) : null;
}
