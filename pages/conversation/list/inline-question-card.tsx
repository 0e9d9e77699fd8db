import type { PendingQuestion } from '@velmor/shared/actions/activity';
import { MessageCircleQuestionMark } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';

/** Shows where in the conversation the agent asks. The answer is given in the question bar. */
export function InlineQuestionCard({ question: { questions } }: { question: PendingQuestion }) {
  const { t } = useTranslation();
  const [first] = questions;
  if (!first) return null;
  const total = questions.length;
  return (
    <div className="mr-(--end-inset) ml-10 select-text rounded-12 border border-line px-3 py-2.5 wrap-anywhere">
      <p className="flex items-center gap-1.5 text-accent-ink text-cap">
        <MessageCircleQuestionMark size={14} />
        {total > 1 ? t('inlineQuestionCard.questionN', { n: 1, total }) : t('inlineQuestionCard.agentQuestion')}
      </p>
      <p className="mt-1 whitespace-pre-wrap">{first.question}</p>
      <ul className="mt-1 list-disc pl-5 text-row marker:text-ink-3 empty:hidden">
        {first.options.map(({ label, description }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the model may give two options the same label
          <li key={index} className="py-0.5">
            {label}
            {description && description !== label && <span className="ml-2 text-cap text-ink-3">{description}</span>}
          </li>
        ))}
      </ul>
    </div>
  );
}
