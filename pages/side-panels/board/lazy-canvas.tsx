/*
 * Shows a spinner until the canvas's code has arrived, then the canvas with the props it was
 * given. A failed load and an error thrown while the canvas draws end in the same failure state,
 * which replaces the canvas with an error page. Its retry button runs the load again in both
 * cases.
 */
import { TriangleAlert } from 'lucide-react';
import { Component, type ComponentType } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import type { BoardCanvasProps } from './board-canvas.tsx';
import { loadBoardCanvas } from './load-board-canvas.ts';

interface LazyCanvasState {
  Canvas?: ComponentType<BoardCanvasProps>;
  /**
   * Wins over a loaded canvas. An empty message counts as a failure too, so it is compared with
   * undefined.
   */
  failure?: string;
}

/** Loads the canvas's code. It is also an error boundary: a scene that the canvas cannot draw fails this page only. */
export class LazyCanvas extends Component<BoardCanvasProps, LazyCanvasState> {
  override state: LazyCanvasState = {};

  static getDerivedStateFromError(error: unknown): LazyCanvasState {
    return { failure: messageOf(error) };
  }

  override componentDidMount(): void {
    this.load();
  }

  override render() {
    const { Canvas, failure } = this.state;
    if (failure !== undefined) return <BoardFailure message={failure} onRetry={() => this.load()} />;
    return Canvas ? <Canvas {...this.props} /> : <CenteredSpinner />;
  }

  /**
   * Only a successful load clears the failure, so the error page stays until then. After a drawing
   * error, that is what mounts the canvas anew.
   */
  private load(): void {
    loadBoardCanvas().then(
      ({ BoardCanvas }) => this.setState({ Canvas: BoardCanvas, failure: undefined }),
      (error) => this.setState({ failure: messageOf(error) }),
    );
  }
}

/**
 * An empty or null message falls back to the translated text.
 */
export function BoardFailure({ message, onRetry }: { message: string | null; onRetry(): void }) {
  const { t } = useTranslation();
  const invalid = t('halden.board.invalid');
  return (
    <EmptyState failed icon={TriangleAlert} title={t('halden.board.cannotOpen')} description={message || invalid}>
      <Button onClick={onRetry}>{t('common.retry')}</Button>
    </EmptyState>
  );
}
