import { type ChatPart, type ParsedEntry, QuestionType } from '@velmor/shared/actions/cloud-chat';
import { fieldsOf } from '@velmor/shared/is-record';
import { isToolResult } from '@velmor/shared/tool-tags';
import { useEffect, useState } from 'react';
import { LongText } from '../../conversation/parts/long-text.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { AttachmentFileCard } from '../attachments/attachment-file-card.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import type { CloudFileMeta } from '../model/attachment.ts';
import { ChatFileImage, loadFileMeta } from './chat-file-image.tsx';

const RESULT_MARK = '] Result:';
/** The window does not respond while it lays out a much longer paragraph, such as a pasted document. */
const MAX_PARAGRAPH_CHARS = 20_000;

/** What the user has asked: text, attachments, or the result of a tool that ran here. */
export function UserEntryView({ entry }: { entry: ParsedEntry }) {
  const keys = entry.questionType === QuestionType.attachments ? entry.list[0]?.content : undefined;
  const files = useCloudFiles(keys);
  const { handleFileClick } = useFileContext();
  if (files.length > 0) {
    return (
      <div className="flex flex-wrap justify-end gap-2">
        {files.map((file) => (
          <AttachmentFileCard
            key={file.fileKey}
            item={file}
            className="w-[calc((100%-1rem)/3)] min-w-40"
            onFileClick={(each) => void handleFileClick(each)}
          />
        ))}
      </div>
    );
  }
  return (
    <div className="flex flex-col items-end gap-2">
      {entry.list.map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a sent question never move.
        <UserPart key={index} part={part} />
      ))}
    </div>
  );
}

function UserPart({ part: { content, params } }: { part: ChatPart }) {
  // A choice is shown like the one that the user has just made, whose question has no tags.
  const text = content || params.content;
  if (!text) return null;
  if (isToolResult(text)) return <ToolResult text={text} />;
  if (text.length > MAX_PARAGRAPH_CHARS) {
    return <LongText text={text} className="w-[85%] rounded-12 bg-bubble px-3.5 py-2 font-sans text-[15px]/6" />;
  }
  return (
    <p className="max-w-[85%] select-text whitespace-pre-wrap rounded-12 bg-bubble px-3.5 py-2 text-[15px]/6 wrap-anywhere">
      {text}
    </p>
  );
}

function ToolResult({ text }: { text: string }) {
  const { t } = useTranslation();
  const split = text.indexOf(RESULT_MARK);
  const [head, written] = [text.slice(0, split), text.slice(split + RESULT_MARK.length)];
  const { body, screenshot } = head.includes('browser_action') ? readBrowserResult(written) : { body: written };
  if (body.trim() === '' || body.trim() === 'undefined') return null;
  return (
    <div className="w-full select-text rounded-8 border border-line bg-surface-2 p-3">
      <p className="mb-1 text-cap text-ink-3">{t('chat.runResult')}</p>
      <pre className="max-h-80 overflow-auto whitespace-pre-wrap text-cap wrap-anywhere">{body.trim()}</pre>
      {screenshot && <ChatFileImage fileKey={screenshot} />}
    </div>
  );
}

function readBrowserResult(text: string): { body: string; screenshot?: string } {
  try {
    const { screenshot, logs } = fieldsOf(JSON.parse(text));
    return {
      body: typeof logs === 'string' ? logs : '',
      screenshot: typeof screenshot === 'string' ? screenshot : undefined,
    };
  } catch {
    return { body: text };
  }
}

/** The records of attachments, for as long as the view lives. A file that is gone is left out. */
function useCloudFiles(keys: string | undefined): CloudFileMeta[] {
  const [files, setFiles] = useState<CloudFileMeta[]>([]);
  useEffect(() => {
    if (!keys) return;
    let shown = true;
    void Promise.all(keys.split(',').map(loadFileMeta)).then((loaded) => {
      if (shown) setFiles(loaded.filter((file) => file !== undefined));
    });
    return () => {
      shown = false;
    };
  }, [keys]);
  return files;
}
