import type { Env } from 'markdown-it';
import type { WorkspaceSkill } from '../../model/workspace-skill.ts';

/** The settings of one render for the rules. */
export interface MarkdownRenderSettings {
  streaming: boolean;
  inline: boolean;
  workingDir: string;
  enableLocalFileLinks: boolean;
  skills: readonly WorkspaceSkill[];
  blockRemotePictures?: boolean;
  /** The text comes with cited pages, to which "[1]" refers. */
  citesPages: boolean;
  /** Labels of cards are in this language. */
  language: string;
  /** Collects the loads of the libraries that this render had to do without. */
  pendingLoads: Set<Promise<void>>;
}

export function settingsOf(env: Env | undefined): MarkdownRenderSettings {
  // `renderBlocks` is the parser's only caller, and always passes them.
  return env?.settings as MarkdownRenderSettings;
}
