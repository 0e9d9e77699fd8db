/*
 * Draws one prompt as a bar over the list and passes its message id on when it is clicked. Once
 * the prompt is taken away, the bar keeps drawing the lingering message while it slides out.
 */
import { memo } from 'react';
import type { SessionMessage } from '../../session/model/runtime/message-model.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import { useLingering } from '../parts/lingering.ts';
import { splitMessageMarkers } from '../turns/message-markers.ts';
import { CapabilityChips, UserAttachmentList } from '../turns/user-content.tsx';

/**
 * If this were shorter than the slide-out animation, the bar would vanish halfway.
 */
const SLIDE_MS = 200;

interface StickyQuestionBarProps {
  message: SessionMessage | undefined;
  skills: readonly WorkspaceSkill[];
  onScrollTo: (messageId: string) => void;
}

/** The prompt that has been scrolled past, in one line over the top of the list. */
export const StickyQuestionBar = memo(function StickyQuestionBar(props: StickyQuestionBarProps) {
  const { t } = useTranslation();
  // From here on `message` is what to draw, and `props.message` only tells whether the bar is
  // coming or leaving.
  const message = useLingering(props.message, SLIDE_MS);
  if (!message) return null;

  const { id } = message.info;
  // Filtered before the markers are split, so synthetic and ignored parts yield neither chips nor
  // body.
  const parts = message.parts.filter(({ synthetic, ignored }) => !synthetic && !ignored);
  const { mcp, skills, body } = splitMessageMarkers(parts, props.skills);
  // The key gives another prompt a new element, which starts the slide-in again. A leaving bar
  // lets clicks through to the list.
  return (
    <div
      key={id}
      className={cn(
        'absolute inset-x-0 top-0 z-10 border-line border-b bg-surface',
        props.message ? 'animate-bar-in' : 'pointer-events-none animate-bar-out',
      )}
    >
      <div className="mx-auto flex h-8.75 w-(--column-width) items-center gap-2.5">
        <span className="h-3.5 w-0.75 shrink-0 rounded-full bg-accent" />
        <button
          type="button"
          title={t('stickyQuestionBar.scrollToQuestion')}
          onClick={() => props.onScrollTo(id)}
          className="flex h-7 min-w-0 flex-1 cursor-pointer items-center gap-2 overflow-hidden whitespace-nowrap rounded-4 text-ink-2 text-row transition-colors hover:text-ink-1"
        >
          <CapabilityChips mcp={mcp} skills={skills} />
          <UserAttachmentList parts={body} compact />
        </button>
      </div>
    </div>
  );
});
