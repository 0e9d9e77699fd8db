export interface Question {
  question: string;
  header?: string;
  options: { label: string; description?: string }[];
  multiple?: boolean;
  /** Whether the user may write another answer. */
  custom?: boolean;
}

/** Questions that the agent waits for; the answer is one list of texts for each. */
export interface QuestionRequest {
  id: string;
  sessionID: string;
  questions: Question[];
  tool: { messageID: string; callID: string };
}
