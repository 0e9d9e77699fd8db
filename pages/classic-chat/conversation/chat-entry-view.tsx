/*
 * Turns one message of a conversation into its view. `ChatEntryView` decides by role, status and
 * question type whether to show the user's message, a gap, nothing or an answer, and it frames a
 * deep research. `AnswerPartList` walks the parts of the answer in their order and gives each text
 * to `AnswerTextPart` and each other part to the view found under its name in `TOOL_PARTS`.
 */
import { type ParsedEntry, QuestionType } from '@velmor/shared/actions/cloud-chat';
import { Telescope } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { AnswerActionBar } from './answer-action-bar.tsx';
import { AnswerTextPart } from './answer-text-part.tsx';
import { type PartFeedback, TOOL_PARTS } from './tool-parts.tsx';
import { UserEntryView } from './user-entry-view.tsx';

/**
 * `ChatEntryView` is memoized on these props, so a new `entry` object or a new `onFeedback`
 * function makes it render again.
 */
interface AnswerPartListProps {
  entry: ParsedEntry;
  nextEntry?: ParsedEntry;
  streaming?: boolean;
  onFeedback?(feedback: PartFeedback, entry: ParsedEntry): void;
}

/** One message of a conversation. */
export const ChatEntryView = memo(function ChatEntryView(props: AnswerPartListProps) {
  const { t } = useTranslation();
  const { role, status, questionType, list } = props.entry;
  if (role === 'user') return <UserEntryView entry={props.entry} />;
  // An answer with another status leaves a gap here. `AnswerPartList` itself can draw one, but
  // without the action bar.
  if (status !== 1) return <div className="h-4" />;
  // A list of files gets no answer.
  if (list.length === 0) return null;
  if (questionType !== QuestionType.deepResearch) return <AnswerPartList {...props} />;
  return (
    <section className="rounded-12 border border-line p-4">
      <h3 className="mb-3 flex items-center gap-2 font-semibold text-ui">
        <Telescope className="text-ink-2" />
        {t('chat.deepResearch')}
      </h3>
      <AnswerPartList {...props} />
    </section>
  );
});

export function AnswerPartList({ entry, nextEntry, streaming = false, onFeedback }: AnswerPartListProps) {
  const { list, status, questionType, searchResultList } = entry;
  return (
    <div data-divided-text className="flex select-text flex-col gap-3">
      {list.map((part, index) => {
        // Undefined for a name that has no view. A part that is not text then renders nothing, and
        // its neighbours keep their keys, which are positions in the whole list.
        const Tool = TOOL_PARTS[part.name];
        if (part.type === 'text') {
          return (
            <AnswerTextPart
              // biome-ignore lint/suspicious/noArrayIndexKey: parts are only ever added at the end.
              key={index}
              part={part}
              searchResultList={searchResultList}
              streaming={streaming}
            />
          );
        }
        return (
          Tool && (
            <Tool
              // biome-ignore lint/suspicious/noArrayIndexKey: parts are only ever added at the end.
              key={index}
              params={part.params}
              streaming={streaming}
              searchResultList={searchResultList}
              nextEntry={nextEntry}
              onFeedback={(feedback) => onFeedback?.(feedback, entry)}
            />
          )
        );
      })}
      {status === 1 && questionType !== QuestionType.attachments && <AnswerActionBar entry={entry} />}
    </div>
  );
}
