/*
 * Labels task delivery and the correction of project experience: accepting, editing, disabling and
 * restoring revisions.
 */
import type { Translated } from '../../translated.ts';
import type { digitalEmployeeRelease as zh } from '../../zh/halden/digital-employee-release.ts';

/**
 * The status keys differ from what the user reads: candidate shows "Awaiting validation", approved
 * "Enabled" and rejected "Disabled". learningLoadFailed is separate from loadFailed because tasks
 * stay usable when only the experience fails to load.
 */
export const digitalEmployeeRelease: Translated<typeof zh> = {
  description: 'Review what tasks deliver, and build up and correct project experience.',
  advanced: 'Advanced: regression checks for this task',
  create: 'Create task',
  loadFailed: 'Unable to load tasks. Please retry.',
  learningLoadFailed: 'Unable to load project experience. Tasks remain available.',
  failed: 'Operation failed. Please retry.',
  source: 'View source task',
  editExperience: 'Correct project experience',
  save: 'Save revision',
  cancel: 'Cancel',
  correct: 'Correct',
  disable: 'Disable',
  enable: 'Enable',
  history: 'Revision history',
  restore: 'Restore revision',
  loading: 'Loading tasks…',
  accept: 'Accept delivery',
  accepted: 'Delivery accepted. Eligible project experience has been saved.',
  status: {
    candidate: 'Awaiting validation',
    approved: 'Enabled',
    rejected: 'Disabled',
  },
};
