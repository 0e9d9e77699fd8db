import type { MessagePart, TextPart } from '../../session/model/runtime/message-model.ts';
import { SkillChip } from '../markdown/skill-chip.tsx';
import { fileUrlOfPart, isImageFile } from '../model/file-addresses.ts';
import { renderContentBlocks } from '../parts/content-blocks.tsx';
import { FileChip } from '../parts/file-chip.tsx';
import { MessageImageGrid } from '../parts/image-grid.tsx';
import { McpChip } from '../parts/mcp-chip.tsx';
import type { FileClickHandler } from '../parts/open-file.ts';
import { ToolChip } from '../parts/tool-call-block.tsx';
import { type MarkedMessage, piecesOfPrompt } from './message-markers.ts';
import { SearchedText } from './searched-text.tsx';

/** More than fits into the one line of the compact form on any screen. */
const COMPACT_TEXT_CHARS = 500;

interface ContentProps {
  /** One line, and nothing in it can be clicked. */
  compact?: boolean;
  onFileClick?: FileClickHandler;
}

/** The MCP server and the skills that a prompt names. */
export function CapabilityChips({ mcp, skills }: Pick<MarkedMessage, 'mcp' | 'skills'>) {
  return (
    <>
      {mcp && <McpChip name={mcp} />}
      {skills.map((skill, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a skill may be mentioned twice
        <SkillChip key={index} skill={skill} className="shrink-0" />
      ))}
    </>
  );
}

/** The text and the files of a prompt, as `splitMessageMarkers` gives them. */
export function UserAttachmentList(props: ContentProps & { parts: readonly MessagePart[]; streaming?: boolean }) {
  const { parts, compact = false, streaming, onFileClick } = props;
  if (compact) return parts.map((part) => <CompactPart key={part.id} part={part} />);

  return renderContentBlocks(parts, {
    streaming,
    onFileClick,
    wrapPart(element, key) {
      const part = parts.find(({ id }) => id === key);
      if (part?.type === 'text') return <MarkedText key={key} part={part} onFileClick={onFileClick} />;
      return (
        <div key={key} className="not-first:mt-1 not-last:mb-2">
          {element}
        </div>
      );
    },
  });
}

function CompactPart({ part }: { part: MessagePart }) {
  if (part.type === 'text') return <MarkedText part={part} compact />;
  if (part.type === 'tool') return <ToolChip part={part} />;
  if (part.type !== 'file') return null;
  return <FileChip url={fileUrlOfPart(part)} filename={part.filename} mime={part.mime} interactive={false} />;
}

/** A text as the user wrote it, with a chip or a picture in place of each attachment marker. */
function MarkedText({ part, compact = false, onFileClick }: ContentProps & { part: TextPart }) {
  if (part.text.trim() === '') return null;
  const views = piecesOfPrompt(part.text).map((piece, index) => {
    if (piece.kind === 'text') {
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece has no identity but its position
      if (!compact) return <SearchedText key={index} text={piece.text} partId={part.id} start={piece.start} />;
      const line = piece.text.trim().slice(0, COMPACT_TEXT_CHARS);
      return (
        line && (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece has no identity but its position
          <span key={index} className="truncate">
            {line}
          </span>
        )
      );
    }
    const { path: url, filename, mime } = piece.info;
    const id = `${url}:${index}`;
    if (!compact && isImageFile(mime, url)) {
      const images = [{ id, url, filename, mime }];
      return (
        <MessageImageGrid
          key={id}
          images={images}
          onFileClick={onFileClick}
          className="my-1 inline-grid align-bottom"
        />
      );
    }
    const chip = { url, filename, mime, onFileClick };
    return <FileChip key={id} {...chip} interactive={!compact} className={compact ? '' : '-mt-0.5'} />;
  });
  return compact ? views : <div className="whitespace-pre-wrap text-[15px]/6 wrap-anywhere">{views}</div>;
}
