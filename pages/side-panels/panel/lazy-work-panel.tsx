import { useState } from 'react';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import type { WorkPanelProps } from './work-panel.tsx';

const WorkPanel = lazyView<WorkPanelProps>(async () => (await import('./work-panel.tsx')).WorkPanel);

/** Loads the panel's code when the panel is first opened. */
export function LazyWorkPanel(props: WorkPanelProps) {
  const [wanted, setWanted] = useState(false);
  if (props.state.open && !wanted) setWanted(true);
  return wanted && <WorkPanel {...props} />;
}
