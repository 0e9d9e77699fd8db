import type { ModelChoice } from './session.ts';

/**
 * Larger pictures are not sent to a model. Providers accept 5 MiB of base64, which is a third larger than the picture.
 */
export const MAX_IMAGE_BYTES = 3.75 * 1024 * 1024;

export type PromptPart =
  | { type: 'text'; text: string; synthetic?: true }
  | { type: 'file'; url: string; filename: string; mime: string }
  | { type: 'agent'; name: string };

/** The content of a prompt and its settings. */
export interface PromptBody {
  /** Chosen by the caller, so that posting the same prompt twice starts one run. */
  messageID?: string;
  parts: PromptPart[];
  model?: ModelChoice;
  agent?: string;
  /** Added to the system prompt of this run only. */
  system?: string;
  /** Tool names; false takes the tool away for this run. */
  tools?: Record<string, boolean>;
}
