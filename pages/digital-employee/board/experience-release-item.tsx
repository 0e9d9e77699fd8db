/*
 * Shows one learned experience with its state, its source and its earlier versions, and lets the
 * user correct it or switch it on and off. The parent owns the revision that is being edited; this
 * code reports each change through `onRevise`. Typed text is also put into the kept experiences,
 * so that it outlives the component. Saving and cancelling both end in the same `close`, which
 * drops the kept text and the revision together.
 */
import type { CapabilityLearning } from '@velmor/shared/digital-employee/capability-learning';
import { Input } from 'antd';
import { useStore } from 'zustand';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Disclosure } from '../form/disclosure.tsx';
import { excessOf } from '../form/text-excess.ts';
import { keepExperience, keptExperience } from '../model/kept-experience.ts';
import type { WorkItemBoard } from '../model/work-item-board.ts';
import { labelOf, learningKindLabels, learningStatusLabels } from '../model/work-item-labels.ts';
import { ActionButton } from '../work-items/action-button.tsx';

/**
 * Inclusive: 2000 characters can be saved, 2001 cannot.
 */
const MAX_CONTENT_LENGTH = 2000;

/** The edited text, which becomes the learning's next version. */
export interface Revision {
  /**
   * The id of the learning, not of a version. The parent uses it to find the item that shows the
   * editor.
   */
  id: string;
  /**
   * Exactly what the field holds, neither trimmed nor cut to the limit.
   */
  text: string;
}

interface ExperienceReleaseItemProps {
  board: WorkItemBoard;
  learning: CapabilityLearning;
  /** True while this learning is being edited. */
  revision: Revision | null;
  /**
   * Null ends the editing.
   */
  onRevise(revision: Revision | null): void;
}

export function ExperienceReleaseItem({ board, learning, revision, onRevise }: ExperienceReleaseItemProps) {
  const { t } = useTranslation();
  // Belongs to the whole board, so work on one item also marks the buttons of the others as busy.
  const busy = useStore(board.view, (view) => view.busy);
  const { id, kind, status, version, content, history } = learning;
  // Called for typed changes only. Opening the editor or restoring a version calls `onRevise`
  // directly, so a text that nobody has touched is not kept as a correction.
  const write = (text: string) => {
    keepExperience(id, text);
    onRevise({ id, text });
  };
  // The kept text has to go as well. If it stayed, the next correction would start from it instead
  // of from the content, and restoring would remain disabled.
  const close = () => {
    keepExperience(id, null);
    onRevise(null);
  };
  // A candidate has no buttons for correcting or switching. For other states the switch turns
  // `approved` into `rejected` and anything else into `approved`. Correcting begins with the kept
  // text if there is one, even an empty one, because `??` falls back to the content for null only.
  return (
    <li className="px-4 py-3">
      <div className="flex flex-wrap items-center justify-between gap-x-4 text-cap text-ink-3">
        <span>
          {labelOf(learningKindLabels, kind)} · v{version ?? 1} · {labelOf(learningStatusLabels, status)}
        </span>
        <button
          type="button"
          className="rounded-4 text-accent-ink hover:underline"
          onClick={() => void board.openSourceOf(learning)}
        >
          {t('halden.digitalEmployeeRelease.source')}
        </button>
      </div>
      {revision ? (
        <RevisionEditor board={board} revision={revision} onWrite={write} onClose={close} />
      ) : (
        <p className="mt-1 select-text whitespace-pre-line wrap-anywhere">{content}</p>
      )}
      {status !== 'candidate' && !revision && (
        <div className="mt-2 flex gap-2">
          <ActionButton busy={busy} onClick={() => onRevise({ id, text: keptExperience(id) ?? content })}>
            {t('halden.digitalEmployeeRelease.correct')}
          </ActionButton>
          <ActionButton
            busy={busy}
            onClick={() => void board.reviewLearning(id, status === 'approved' ? 'rejected' : 'approved')}
          >
            {t(`halden.digitalEmployeeRelease.${status === 'approved' ? 'disable' : 'enable'}`)}
          </ActionButton>
        </div>
      )}
      {history?.length > 0 && (
        <Disclosure className="mt-2 text-ink-3" title={t('halden.digitalEmployeeRelease.history')}>
          <ul className="mt-1 grid grid-cols-1 gap-2 pl-5.5">
            {history.map((entry) => (
              <li key={entry.version} className="flex flex-wrap items-start gap-x-4 gap-y-1">
                <p className="min-w-0 flex-1 basis-60 select-text whitespace-pre-line wrap-anywhere">
                  v{entry.version} · {entry.content}
                </p>
                {/* It would replace a correction that the user has typed, and neither saved nor cancelled. */}
                <ActionButton
                  busy={busy}
                  disabled={keptExperience(id) !== null}
                  onClick={() => onRevise({ id, text: entry.content })}
                >
                  {t('halden.digitalEmployeeRelease.restore')}
                </ActionButton>
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </li>
  );
}

interface RevisionEditorProps {
  board: WorkItemBoard;
  revision: Revision;
  onWrite(text: string): void;
  onClose(): void;
}

function RevisionEditor({ board, revision, onWrite, onClose }: RevisionEditorProps) {
  const { t } = useTranslation();
  const busy = useStore(board.view, (view) => view.busy);
  const { id, text } = revision;
  // Undefined while the text fits. Otherwise it is the message to show, which also blocks saving.
  const excess = excessOf(text, MAX_CONTENT_LENGTH);
  const save = async () => {
    // The editor closes only when the board reports success. After a refusal the text stays in the
    // field and stays kept, so the user can try again.
    if (await board.reviseLearning(id, text)) onClose();
  };
  // A text of white space alone cannot be saved. Cancelling does not wait for the board, unlike
  // saving.
  return (
    <div className="mt-2">
      <Input.TextArea
        autoFocus
        aria-label={t('halden.digitalEmployeeRelease.editExperience')}
        status={excess && 'error'}
        autoSize={{ minRows: 3, maxRows: 12 }}
        value={text}
        onChange={({ target }) => onWrite(target.value)}
      />
      {excess && <p className="mt-1 text-cap text-ink-3">{excess}</p>}
      <div className="mt-2 flex gap-2">
        <ActionButton
          look="primary"
          busy={busy}
          disabled={!text.trim() || excess !== undefined}
          onClick={() => void save()}
        >
          {t('halden.digitalEmployeeRelease.save')}
        </ActionButton>
        <Button size="small" onClick={onClose}>
          {t('halden.digitalEmployeeRelease.cancel')}
        </Button>
      </div>
    </div>
  );
}
