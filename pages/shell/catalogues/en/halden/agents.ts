/*
 * Supplies the English texts under `halden.agents`.
 */
import type { Translated } from '../../translated.ts';
import type { agents as zh } from '../../zh/halden/agents.ts';

/**
 * `names` is looked up with keys built at run time, such as `halden.agents.names.plan`, which
 * gives "Plan". Its keys must therefore match the agents' names exactly, hyphens included. An
 * agent without an entry is shown by the `defaultValue` of the call.
 */
export const agents: Translated<typeof zh> = {
  title: 'Agent Experts',
  description: 'Select an Agent expert to assist you',
  createAgent: 'Create Agent',
  quickCreate: 'Quick Create Expert',
  myExperts: 'My Experts',
  publishToBrantle: 'Publish to Brantle',
  goToBrantle: 'Go to Brantle',
  pleaseLogin: 'Please login first',
  noDescription: 'No description',
  loadFailed: 'Load failed',
  main: 'Main',
  names: {
    velmor: 'Velmor',
    plan: 'Plan',
    build: 'Build',
    research: 'Research',
    biology: 'Biology',
    physics: 'Physics',
    ml: 'Machine Learning',
    write: 'Scientific Writing',
    'literature-review': 'Literature Review',
    critique: 'Scientific Critique',
    reviewer: 'Research Reviewer',
    'physics-critique': 'Physics Critique',
  },
};
