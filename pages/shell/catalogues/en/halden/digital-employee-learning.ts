/*
 * Words the list of experience gained from deliveries, with nested groups for the kind of entry
 * and the events in its history.
 */
import type { Translated } from '../../translated.ts';
import type { digitalEmployeeLearning as zh } from '../../zh/halden/digital-employee-learning.ts';

/**
 * A count of 1 needs useCount_one, "Referenced 1 time", while 3 reads "Referenced 3 times". The
 * key auto_approved is in snake case, so a lookup must use that spelling.
 */
export const digitalEmployeeLearning: Translated<typeof zh> = {
  title: 'Project experience',
  description:
    'Validated or accepted deliveries automatically build experience for related project tasks. Inspect, correct or disable it here.',
  approvedCount: '{{count}} enabled',
  useCount: 'Referenced {{count}} times',
  useCount_one: 'Referenced {{count}} time',
  empty: 'Experience appears after task delivery is validated or accepted.',
  failed: 'Failed to review capability',
  kind: {
    skill: 'Method',
    workflow: 'Workflow',
    tool: 'Tool',
  },
  events: {
    proposed: 'Capability proposed',
    approved: 'Capability kept',
    rejected: 'Capability ignored',
    auto_approved: 'Project experience saved automatically',
    revised: 'Project experience revised',
  },
};
