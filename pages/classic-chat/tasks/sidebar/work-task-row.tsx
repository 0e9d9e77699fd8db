/*
 * Draws one task of the sidebar's list: a button with status mark and title that opens it, and a
 * delete button beside it. What differs between rows comes in as props, while the delete action is
 * read from the store. The memo compares props by identity, so a changed task has to arrive as a
 * new object and an unchanged one as the same object.
 */
import type { WorkTask } from '@velmor/shared/actions/work-task';
import { Trash2 } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { ListRow, RowButton, RowControls, RowGutter, RowTitle } from '../../../shell/kit/rows/list-row.tsx';
import { taskTitle } from '../../model/task-rules.ts';
import { entranceDelay } from '../entrance-delay.ts';
import { TaskStatusMark } from '../task-status.tsx';
import { useWorkTaskStore } from '../use-work-task-store.ts';

interface WorkTaskRowProps {
  task: WorkTask;
  /**
   * Only sets the entrance delay. When a task above is removed, the rows below get a new index and
   * render again.
   */
  index: number;
  selected: boolean;
  /** Must keep its identity. */
  onOpen(id: string): void;
}

/** Memoised, so that only the row of the changed task renders while an answer streams. */
export const WorkTaskRow = memo(function WorkTaskRow({ task, index, selected, onOpen }: WorkTaskRowProps) {
  const { t } = useTranslation();
  const deleteTask = useWorkTaskStore((store) => store.deleteTask);
  const title = taskTitle(task);
  return (
    <div className="transition-opacity duration-180 starting:opacity-0" style={entranceDelay(index)}>
      <ListRow selected={selected}>
        <RowButton title={title} aria-current={selected && 'page'} onClick={() => onOpen(task.id)}>
          <RowGutter>
            <TaskStatusMark status={task.status} place="row" />
          </RowGutter>
          <RowTitle>{title}</RowTitle>
        </RowButton>
        <RowControls>
          <IconButton size={24} title={t('common.delete')} onClick={() => void deleteTask(task.id)}>
            <Trash2 size={14} />
          </IconButton>
        </RowControls>
      </ListRow>
    </div>
  );
});
