/** What an agent may do to a page that costs the user the text in it. */
export type TextRisk = 'input' | 'navigate' | 'reload' | 'close';

/** What was entered into the document that a tab shows, and would be lost with it. */
export class PageInput {
  /** The user has entered text. */
  hasUserText = false;
  /** The agent has entered text. */
  hasAgentText = false;
  /** When one of them did so last, in milliseconds since 1970; 0 for a text that "back" has restored. */
  typedAt = 0;
  /** When a script of the page has last called a server. */
  calledAt = 0;
  /** Part of the user's input is in no field of the page, so nobody can see whether the page still needs it. */
  hasDrawing = false;
  /** The user has written into a form or an editor, and not only into a search or a filter. */
  hasFormText = false;
  /** The page answers a form. It is mostly that form again, in which something was wrong. */
  answersForm = false;
  /** The page shows edits of the user that are not in its file, because no save was possible when they left edit mode. */
  hasUnsavedEdits = false;
  /** For which uses of the page the agent has been told of the user's text, and when. It may then repeat them. */
  readonly knownRisks = new Map<TextRisk, number>();

  noteUserText(typedAt = Date.now()): void {
    this.hasUserText = true;
    this.typedAt = typedAt;
    this.hasFormText ||= this.answersForm && typedAt > 0;
    this.knownRisks.clear();
  }

  noteAgentText(): void {
    this.hasAgentText = true;
    this.typedAt = Date.now();
  }

  /** Call this when the document has gone. */
  clear(): void {
    this.hasUserText = false;
    this.hasAgentText = false;
    this.hasDrawing = false;
    this.hasFormText = false;
    this.answersForm = false;
    this.hasUnsavedEdits = false;
  }
}
