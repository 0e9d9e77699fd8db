/*
 * Shows the agent's questions one at a time, either as a card with options and a text field or
 * folded into a single line. `FloatingQuestionBar` gives each distinct request its own
 * `QuestionBar`, which creates one form object and passes it to the heading, the options and the
 * footer. These parts keep no answers themselves: they read the form and call its methods, and the
 * form's `index` decides which sub-question they show. The effects around them keep focus, height
 * and scroll position steady while the content changes. Keys reach the form only while the bar is
 * both active and expanded.
 */
import type { Question } from '@velmor/shared/agent-server/question';
import {
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronUp,
  MessageCircleQuestionMark,
  TriangleAlert,
  X,
} from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useStrayTyping } from '../../shell/kit/stray-typing.ts';
import { endKeyNotice, useNoticeTime } from './notice-time.ts';
import { ANSWER_FIELD, REQUEST_CARD, RequestCaption } from './request-card.tsx';
import { type QuestionAnswers, type QuestionForm, useQuestionForm } from './use-question-form.ts';
import { useQuestionKeys } from './use-question-keys.ts';

/**
 * The `starting:` values apply when the element first appears. The slide is left out for users who
 * prefer reduced motion, and the fade remains.
 */
const ENTER =
  'transition-[opacity,translate] duration-250 ease-out starting:opacity-0 motion-safe:starting:translate-y-5';
const TILE = 'bg-accent-soft text-accent-ink';

interface FloatingQuestionBarProps extends QuestionAnswers {
  question: { id: string; questions: Question[] } | null | undefined;
  /** False while the bar is off screen or under a permission request: it then takes no keys. */
  active?: boolean;
}

/** The agent's question: a card over the composer, or one line above it. */
export function FloatingQuestionBar({ question, active = true, ...answers }: FloatingQuestionBarProps) {
  if (!question) return null;
  // A request arrives by several channels, each time as a new record. Only other content discards what was entered.
  const key = JSON.stringify([question.id, question.questions]);
  // A record with the same id and questions gives the same string, so the bar stays mounted; a
  // changed option label gives another one and mounts a new bar. React does not pass `key` on to
  // the component, hence the second prop.
  return <QuestionBar key={key} requestKey={key} questions={question.questions} active={active} {...answers} />;
}

interface QuestionBarProps extends QuestionAnswers {
  requestKey: string;
  questions: Question[];
  active: boolean;
}

function QuestionBar({ requestKey, questions, active, ...answers }: QuestionBarProps) {
  const { t } = useTranslation();
  // The single source of state for all parts below. Creating another form in one of them would
  // split the answers.
  const form = useQuestionForm(requestKey, questions, answers);
  const bar = useRef<HTMLElement>(null);
  const { current, expanded, index, total } = form;
  // A folded bar must leave the keys to the rest of the page, so being active is not enough.
  useQuestionKeys(bar, form, active && expanded);
  useNoticeTime(bar, expanded);
  // The field is missing when the question allows no text, and the callback then does nothing.
  useStrayTyping(form.freeText !== '', () => {
    const field = bar.current?.querySelector<HTMLTextAreaElement>(ANSWER_FIELD);
    field?.focus();
    // Start and end are both the text's length: nothing is selected, and further typing is
    // appended.
    field?.setSelectionRange(field.value.length, field.value.length);
  });
  // An answer may take the control with the focus away, or disable it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next sub-question comes with another index.
  useLayoutEffect(() => {
    // Focus is taken only when nobody usefully has it, that is, when it fell back to the body or
    // sits on a disabled control. A user who is typing elsewhere keeps it.
    if (active && document.activeElement?.matches('body, :disabled')) bar.current?.focus({ preventScroll: true });
  }, [active, index]);
  // The card stands on its lower edge. If it became lower, the next click on the button for the next question would close it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next sub-question comes with another index.
  useLayoutEffect(() => {
    // A lone question has no successor, so it needs no reserved height.
    if (!bar.current || total === 1) return;
    // The measured height already includes the earlier minimum, so it can only grow while the card
    // is open: after 300px, a question that needs 220px still gets 300px, and one that needs 360px
    // raises it. Folding clears the value, as the single line could not shrink otherwise.
    bar.current.style.minHeight = expanded ? `min(${bar.current.offsetHeight}px, 70vh)` : '';
  }, [expanded, index, total]);
  // This return has to stay below the hooks, because React needs them to run in the same order on
  // every render.
  if (!current) return null;

  // `index` starts at 0, so the first of three reads as 1 of 3. The card prefers the question's
  // own header, while the folded line shows this text.
  const counter =
    total > 1 ? t('floatingQuestionBar.questionN', { n: index + 1, total }) : t('floatingQuestionBar.agentQuestion');
  // The section itself is mounted in both forms, so focus that is moved to it first survives the
  // swap.
  const setExpanded = (value: boolean) => {
    // The clicked button is removed together with this form of the bar.
    bar.current?.focus();
    form.setExpanded(value);
  };

  // The data attributes become undefined rather than false, since React would write `false` out as
  // text and a selector for the mere attribute would still match. While a permission card is in
  // the same dock, the expanded card is invisible unless the focus is inside it.
  return (
    <section
      ref={bar}
      tabIndex={-1}
      aria-label={t('floatingQuestionBar.agentQuestion')}
      data-request-card={expanded ? 'question' : undefined}
      data-takes-escape={(active && expanded) || undefined}
      className={cn(
        ENTER,
        expanded
          ? [REQUEST_CARD, 'z-10 max-h-[70vh] group-has-data-[request-card=permission]/dock:not-focus-within:invisible']
          : 'col-start-1 row-start-1 mb-2 flex h-10 min-w-0 items-center gap-1 rounded-12 border border-accent-line bg-raised pr-1.5 outline-none',
      )}
    >
      {expanded ? (
        <>
          <div className="-my-0.5 -mr-1.5 flex items-center gap-1">
            <RequestCaption icon={MessageCircleQuestionMark} className={TILE} text={current.header || counter} />
            <IconButton
              size={28}
              className="ml-auto"
              title={t('floatingQuestionBar.collapse')}
              onClick={() => setExpanded(false)}
            >
              <ChevronDown />
            </IconButton>
            <IconButton size={28} title={t('floatingQuestionBar.close')} disabled={form.inFlight} onClick={form.close}>
              <X />
            </IconButton>
          </div>
          <QuestionHeading question={current} form={form} />
          <QuestionOptions question={current} form={form} />
          <QuestionFooter question={current} form={form} active={active} />
        </>
      ) : (
        <>
          <button
            type="button"
            aria-expanded={false}
            className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-12 pr-1.5 pl-2 text-left"
            onClick={() => setExpanded(true)}
          >
            <span className="shrink-0">
              <RequestCaption icon={MessageCircleQuestionMark} className={TILE} text={counter} />
            </span>
            <span className="flex-1 truncate text-row">{current.question}</span>
            <ChevronUp className="shrink-0 text-ink-2" />
          </button>
          <IconButton
            size={28}
            title={t('floatingQuestionBar.closeQuestion')}
            disabled={form.inFlight}
            onClick={form.close}
          >
            <X />
          </IconButton>
        </>
      )}
    </section>
  );
}

interface SubQuestionProps {
  question: Question;
  form: QuestionForm;
}

/**
 * The `h2` stays in place between sub-questions and only its text changes, which lets screen
 * readers announce the new one. With three questions, the arrows at index 1 lead to 0 and 2; at
 * either end one of them is disabled.
 */
function QuestionHeading({ question, form: { index, total, isLast, goTo } }: SubQuestionProps) {
  const { t } = useTranslation();
  return (
    <div className="flex items-start gap-3">
      <h2
        aria-live="polite"
        className="scrollbar-always max-h-28 flex-1 select-text overflow-y-auto font-semibold text-ui wrap-anywhere"
      >
        {question.question}
      </h2>
      {total > 1 && (
        <div className="-mr-1 flex shrink-0 items-center gap-1 text-cap text-ink-3 tabular-nums">
          <IconButton
            size={24}
            title={t('floatingQuestionBar.prevQuestion')}
            disabled={index === 0}
            onClick={() => goTo(index - 1)}
          >
            <ChevronLeft size={14} />
          </IconButton>
          {`${index + 1} / ${total}`}
          <IconButton
            size={24}
            title={t('floatingQuestionBar.nextQuestionNav')}
            disabled={isLast}
            onClick={() => goTo(index + 1)}
          >
            <ChevronRight size={14} />
          </IconButton>
        </div>
      )}
    </div>
  );
}

/**
 * Highlight and focus follow each other: focusing an option sets the highlight, and a highlight
 * moved by other means pulls the focus along if it is already in the list.
 */
function QuestionOptions({ question, form }: SubQuestionProps) {
  const list = useRef<HTMLDivElement>(null);
  // The next sub-question comes by itself after a pick.
  useNoticeTime(list, form.index);
  // When the focus is outside the list, for example in the text field, it stays there and the
  // option is only scrolled into view. The first option of an unscrolled list is left alone, so
  // that opening the card scrolls nothing.
  useEffect(() => {
    // The highlight is used as an index into the children, so each option must remain exactly one
    // direct child of the list.
    const option = list.current?.children[form.highlight];
    // Also covers a highlight without an option, such as in an empty list.
    if (!(option instanceof HTMLElement)) return;
    // Enter picks the highlighted option, so the focus must not stay on another one.
    if (list.current?.contains(document.activeElement)) option.focus();
    else if (form.highlight > 0 || list.current?.scrollTop) option.scrollIntoView({ block: 'nearest' });
  }, [form.highlight]);

  return (
    <div
      ref={list}
      className="scrollbar-always flex max-h-65 min-h-10 grow flex-col gap-1.5 overflow-y-auto empty:hidden"
    >
      {question.options.map(({ label, description }, position) => {
        const chosen = form.selection.includes(label);
        // `aria-pressed` tells screen readers the state, which is why the box drawn for multiple
        // choice is hidden from them. The chosen look takes precedence over the highlight's
        // border.
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: labels may repeat, and the options never move.
            key={position}
            type="button"
            data-question-option
            aria-pressed={chosen}
            disabled={form.inFlight}
            className={cn(
              'flex shrink-0 gap-2 rounded-8 border px-3 py-2 text-left text-row -outline-offset-2 transition-colors disabled:opacity-65',
              chosen ? 'border-accent bg-accent-soft' : 'border-line-2 enabled:hover:bg-hover',
              !chosen && position === form.highlight && 'border-control',
            )}
            onFocus={() => form.setHighlight(position)}
            onClick={() => form.pick(position)}
          >
            {question.multiple && (
              <span
                aria-hidden="true"
                className={cn('text-title leading-5 font-normal', chosen ? 'text-accent-ink' : 'text-control')}
              >
                {chosen ? '☑' : '☐'}
              </span>
            )}
            <span className="min-w-0 wrap-anywhere">
              {label}
              {description && description !== label && <span className="block text-cap text-ink-2">{description}</span>}
            </span>
          </button>
        );
      })}
    </div>
  );
}

/** The free-text answer, a failure, and the submit button. */
function QuestionFooter({ question, form, active }: SubQuestionProps & { active: boolean }) {
  const { t } = useTranslation();
  const submitOnEnter = (event: KeyboardEvent) => {
    // Shift+Enter still makes a line break, and an Enter during composition belongs to the input
    // method.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    // Keeps handlers further up from acting on the same Enter a second time.
    event.stopPropagation();
    form.submit();
  };
  // A single-choice question without a text field gets no button, because picking an option is
  // already the answer.
  return (
    <>
      {form.allowsText && (
        <textarea
          rows={2}
          data-takes-typing={(active && !form.inFlight) || undefined}
          value={form.freeText}
          disabled={form.inFlight}
          placeholder={t('floatingQuestionBar.customInputPlaceholder')}
          aria-label={t('floatingQuestionBar.customInputPlaceholder')}
          className="shrink-0 resize-none rounded-8 border border-line-2 px-3 py-2 text-row outline-none transition focus:border-accent focus:ring-3 focus:ring-accent-ring"
          onChange={(event) => {
            // Typing shows that the request has been read. If it came up at 0 ms and the user
            // types at 300 ms, an Enter at 700 ms no longer falls within the 1000 ms of the key
            // notice.
            endKeyNotice();
            form.setFreeText(event.target.value);
          }}
          onKeyDown={submitOnEnter}
        />
      )}
      {form.error !== null && (
        <p role="alert" className="flex gap-2 rounded-8 bg-bad-soft px-3 py-2 text-row wrap-anywhere">
          <TriangleAlert size={14} className="mt-0.75 shrink-0 text-bad" />
          {t('floatingQuestionBar.actionFailed', { message: form.error })}
        </p>
      )}
      {(question.multiple || form.allowsText) && (
        <Button
          look="primary"
          className="self-end"
          disabled={!form.canSubmit}
          busy={form.inFlight}
          onClick={form.submit}
        >
          {t(form.isLast ? 'floatingQuestionBar.submit' : 'floatingQuestionBar.nextQuestion')}
        </Button>
      )}
    </>
  );
}
