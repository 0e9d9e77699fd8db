/*
 * Shows the start page with a large prompt field and a set of example cards below it. The page
 * owns the text: the field edits it, and a card replaces it with a translated example that the
 * user can still change. Submitting trims the text and hands it to the store's `startTask`. Once
 * that returns a task, the page navigates to it.
 */
import { ChevronDown } from 'lucide-react';
import { useId, useState } from 'react';
import { useNavigate } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import { entranceDelay } from './entrance-delay.ts';
import { motionPresets, RISES_IN } from './motion-presets.ts';
import { useWorkTaskStore } from './use-work-task-store.ts';
import { WorkTaskInput } from './work-task-input.tsx';

/**
 * The values are message keys, translated on render. `as const` keeps them as literal types, so
 * the compiler can check them against the keys that `t` accepts. The title is also the React key
 * of its card and has to be unique.
 */
const EXAMPLE_PROMPTS = [
  {
    title: 'work.examples.filesTitle',
    description: 'work.examples.filesDescription',
    prompt: 'work.examples.filesPrompt',
  },
  {
    title: 'work.examples.summaryTitle',
    description: 'work.examples.summaryDescription',
    prompt: 'work.examples.summaryPrompt',
  },
  {
    title: 'work.examples.pageTitle',
    description: 'work.examples.pageDescription',
    prompt: 'work.examples.pagePrompt',
  },
] as const;

/** The page on which the user starts a task. */
export function WorkHomePage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // The loading flag comes from the store, not from this page, so it also holds when something
  // else set it.
  const { isLoading, startTask } = useWorkTaskStore((store) => ({
    isLoading: store.isLoading,
    startTask: store.startTask,
  }));
  const [text, setText] = useState('');

  async function start() {
    const prompt = text.trim();
    // A prompt of blanks counts as empty. The check for loading keeps a second Enter from starting
    // the same task twice while the first call is under way.
    if (prompt === '' || isLoading) return;
    const task = await startTask(prompt);
    // Without a task the page stays and the text is kept, so the user can submit it again.
    if (task) void navigate(`/work/task/${task.id}`);
  }

  return (
    <div className="flex h-full flex-col">
      <TitleBar>{null}</TitleBar>
      <div className="flex min-h-0 flex-1 flex-col items-center justify-center-safe overflow-y-auto px-4 pb-24 sm:px-6">
        <div className="w-full max-w-180">
          <h1
            className={cn('mb-7 text-balance text-center text-hero max-sm:text-[24px]/8', RISES_IN)}
            style={motionPresets.gentle}
          >
            {t('work.homeTitle')}
          </h1>
          <WorkTaskInput
            large
            autoFocus
            value={text}
            onChange={setText}
            onSubmit={() => void start()}
            placeholder={t('work.taskInputPlaceholder')}
            isLoading={isLoading}
          />
          <ExampleTasks onChoose={setText} />
        </div>
      </div>
    </div>
  );
}

/**
 * Choosing a card overwrites whatever is in the field but does not submit it. The translated
 * prompt is passed on, not its key, because it becomes ordinary editable text.
 */
function ExampleTasks({ onChoose }: { onChoose(prompt: string): void }) {
  const { t } = useTranslation();
  // The examples start unfolded. Folding hides the cards and keeps them mounted; the choice is
  // local and is lost when the page is left.
  const [open, setOpen] = useState(true);
  // Links the button to the block it folds through `aria-controls`. A generated id stays unique
  // even if the section is rendered more than once.
  const cardsId = useId();
  return (
    <section className="mt-5">
      <button
        type="button"
        aria-expanded={open}
        aria-controls={cardsId}
        className="flex h-7 items-center gap-1 rounded-6 px-2 text-ink-3 text-row transition-colors hover:bg-hover hover:text-ink-1"
        onClick={() => setOpen(!open)}
      >
        {t('work.exampleTasks')}
        <ChevronDown size={12} className={cn('motion-safe:transition-transform', open && 'rotate-180')} />
      </button>
      <div id={cardsId} hidden={!open} className={cn(open && 'mt-2 grid gap-3 sm:grid-cols-3')}>
        {EXAMPLE_PROMPTS.map(({ title, description, prompt }, index) => (
          <div
            key={title}
            className="transition-opacity duration-180 *:h-full starting:opacity-0"
            style={entranceDelay(index)}
          >
            <button
              type="button"
              className="w-full rounded-12 border border-line px-4 py-3 text-left transition-colors hover:border-line-2 hover:bg-hover"
              onClick={() => onChoose(t(prompt))}
            >
              <span className="block font-medium">{t(title)}</span>
              <span className="mt-1 block text-balance text-ink-3 text-row">{t(description)}</span>
            </button>
          </div>
        ))}
      </div>
    </section>
  );
}
