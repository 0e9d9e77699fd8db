import { lazyView } from '../../shell/kit/lazy-view.tsx';

// Loaded when they are first opened, together with the date pickers and the cron describer.

export const AutomationRunHistory = lazyView(
  async () => (await import('../../extensions/automations/automation-run-history.tsx')).AutomationRunHistory,
);

export const PastRunSessions = lazyView(
  async () => (await import('../../extensions/automations/automation-run-history.tsx')).PastRunSessions,
);

export const AutomationTemplatePicker = lazyView(
  async () => (await import('../../extensions/automations/automation-template-picker.tsx')).AutomationTemplatePicker,
);
