import { useEverTrue } from '../../shell/base/ever-true.ts';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import type { WorkPanelProps } from './work-panel.tsx';

const WorkPanel = lazyView<WorkPanelProps>(async () => (await import('./work-panel.tsx')).WorkPanel);

/** Loads the panel's code when the panel is first opened. */
export function LazyWorkPanel(props: WorkPanelProps) {
  const wanted = useEverTrue(props.state.open);
  return wanted && <WorkPanel {...props} />;
}
