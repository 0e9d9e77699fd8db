/*
 * Picks the component that draws one message part by the part's type, and passes on the shared
 * options that apply to it. Text takes the longest path: blank text draws nothing, a part with an
 * error becomes an error card, and other text is split into a thinking block above a Markdown
 * body. A file becomes an image grid of one picture or a chip, depending on its MIME type and
 * address. A type with no case here draws nothing.
 */
import type { MessagePart, TextPart } from '../../session/model/runtime/message-model.ts';
import { MarkdownView } from '../markdown/markdown-view.tsx';
import { type FileReference, fileUrlOfPart, isImageFile } from '../model/file-addresses.ts';
import { splitThinkPrefix } from '../model/think-blocks.ts';
import { ErrorCard } from './error-card.tsx';
import { FileChip } from './file-chip.tsx';
import { MessageImageGrid } from './image-grid.tsx';
import type { FileClickHandler } from './open-file.ts';
import { SessionDiffPart } from './session-diff.tsx';
import { ThinkingBlock } from './thinking-block.tsx';
import { ToolCallBlock } from './tool-call-block.tsx';
import { VisualWidgetPart } from './visual-widget-part.tsx';

export interface PartOptions {
  streaming?: boolean;
  onFileClick?: FileClickHandler;
  enableLocalFileLinks?: boolean;
}

export function PartView({ part, ...options }: PartOptions & { part: MessagePart }) {
  switch (part.type) {
    case 'text':
      return <TextPartView part={part} {...options} />;
    case 'reasoning':
      return <ThinkingBlock text={part.text} streaming={options.streaming} />;
    case 'file':
      // The part is spread into props, and FilePartView gathers them again as the file reference
      // from which the address is worked out.
      return <FilePartView {...part} onFileClick={options.onFileClick} />;
    case 'tool':
      return <ToolCallBlock part={part} />;
    case 'session-diff':
      return <SessionDiffPart part={part} />;
    case 'visual_widget':
      return <VisualWidgetPart part={part} />;
    default:
      return null;
  }
}

function FilePartView({ onFileClick, ...file }: FileReference & { onFileClick?: FileClickHandler }) {
  const { filename, mime } = file;
  const url = fileUrlOfPart(file);
  if (!isImageFile(mime, url)) return <FileChip url={url} filename={filename} mime={mime} onFileClick={onFileClick} />;
  // The id falls back from the address to the file name and then to a fixed word, so it is never
  // empty.
  const image = { id: url || filename || 'image', url, filename, mime };
  return <MessageImageGrid images={[image]} onFileClick={onFileClick} />;
}

function TextPartView({ part, streaming, enableLocalFileLinks }: PartOptions & { part: TextPart }) {
  const { text, _error, _errorCode, _errorDescription } = part;
  // Returning here keeps an empty box out of the message's layout.
  if (text.trim() === '') return null;
  if (_error) {
    return (
      <ErrorCard
        text={text}
        isAborted={_error === 'aborted'}
        code={_errorCode}
        description={_errorDescription}
        concernsKey={part._errorConcernsKey}
      />
    );
  }
  // Either half can be empty, for example while only the thinking has arrived, so both are tested
  // before they are drawn.
  const { thinking, body } = splitThinkPrefix(text);
  return (
    <div className="flex flex-col gap-3">
      {thinking && <ThinkingBlock text={thinking} streaming={streaming} />}
      {body && (
        <MarkdownView
          source={body}
          streaming={streaming}
          messageId={part.messageID}
          partId={part.id}
          enableLocalFileLinks={enableLocalFileLinks}
        />
      )}
    </div>
  );
}
