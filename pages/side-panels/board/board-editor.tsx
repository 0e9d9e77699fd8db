import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';

interface BoardEditorProps {
  /** Absolute. */
  path: string;
  workspaceRoot: string;
  workspaceId?: string | null;
  sessionId?: string | null;
  /** Gets the new absolute path. */
  onRenamed(newPath: string): void;
}

export function BoardEditor(_props: BoardEditorProps) {
  return <CenteredSpinner />;
}
