import { randomUUID } from 'node:crypto';
import type { OpenerFrame, PageView, Unsubscribe } from '@velmor/desktop-shell';
import type {
  BrowserEventPayloads,
  BrowserEventType,
  BrowserPresentation,
  BrowserTabSummary,
} from '@velmor/shared/actions/browser-tab';
import { live } from './tab-surface.ts';

export const BLANK_URL = 'about:blank';
/** A page can ask one question after the other. */
const MAX_AGENT_NOTICES = 5;
/** A page can give itself a new address of two million characters every few milliseconds. */
const MAX_SENT_URL_LENGTH = 32_000;

export type TabEventSender = <Type extends BrowserEventType>(
  tab: BrowserTabRecord,
  type: Type,
  payload: BrowserEventPayloads[Type],
) => void;

/** One tab. It outlives its page: after a crash or a reload of the main window it stays listed without one. */
export class BrowserTabRecord {
  readonly id = randomUUID();
  webContents: PageView | null = null;
  /** The view whose renderer has exited. A reload restores it. */
  crashedPage: PageView | null = null;
  crashReason = '';
  title = '';
  isLoading = false;
  canGoBack = false;
  canGoForward = false;
  isFormAnswer = false;
  aiTaskDone = false;
  /** The agent has not used the tab since the end of a run. It may come back to the page in the next one. */
  isLeft = false;
  /** The session whose agent has opened the tab. It is known from the agent's events, also where no page follows them. */
  openedBy: string | null = null;
  /** The user has had the tab's session open since the tab belongs to it. */
  wasShown = false;
  /** The page that has asked for the tab in place of a new window, until the first address is loaded. */
  opener: OpenerFrame | undefined;
  /** The tab and the name by which that page can use its window again. */
  windowName = '';
  /** The user is editing the page in place. What they have typed is saved, but they go on after a pause. */
  isEdited = false;
  agentControlled = false;
  /** What the page asks its user, while it waits for the answer. */
  openQuestion: string | null = null;
  /**
   * Whether the page may load local files only from the workspace: from the creation of an agent's tab until the agent
   * releases it.
   */
  confined: boolean;
  /** The address that the user has asked for, while it loads. */
  typedUrl: string | null = null;
  /** Resolves when the document of the tab's first address is ready, or its load has ended. */
  firstDocument: Promise<unknown> = Promise.resolve();
  /** Why the tab's first address could not be loaded. */
  firstError: unknown = null;
  eventBindings: Unsubscribe[] = [];
  private agentNotices: string[] = [];

  constructor(
    public sessionId: string | null,
    public url: string,
    readonly isAiTab: boolean,
    readonly presentation: BrowserPresentation,
  ) {
    this.confined = isAiTab;
  }

  get page(): PageView | null {
    return live(this.webContents);
  }

  get isTyped(): boolean {
    return this.page?.isTyped() === true;
  }

  /** Whether the user has worked in the page. The agent neither closes it to make room nor leads it away from their text. */
  get holdsUserWork(): boolean {
    return this.isTyped || this.isEdited || this.openQuestion !== null;
  }

  /** Whether what the page does now comes from the agent, and not from a click of the user, who may use the page meanwhile. */
  get isUsedByAgent(): boolean {
    return this.agentControlled && !this.page?.isUserActing();
  }

  /** The agent reads it in the answer to its current or its next call. */
  tellAgent(notice: string): void {
    this.agentNotices = [...this.agentNotices, notice].slice(-MAX_AGENT_NOTICES);
  }

  takeAgentNotices(): string[] {
    return this.agentNotices.splice(0);
  }

  /** An agent tab that no session holds yet belongs to every session. */
  isOpenTo(sessionId: string | null): boolean {
    return this.sessionId === sessionId || (this.isAiTab && this.sessionId === null);
  }

  summary(): BrowserTabSummary {
    const { id, sessionId, title, isLoading, isAiTab, presentation, agentControlled, canGoBack, canGoForward } = this;
    const url = sentUrl(this.url);
    const facts = { id, sessionId, url, title, isLoading, isAiTab, presentation, agentControlled };
    const crash = this.crashedPage && { crashReason: this.crashReason };
    return { ...facts, canGoBack, canGoForward, ...(this.isFormAnswer && { isFormAnswer: true }), ...crash };
  }

  releasePage(): void {
    for (const unsubscribe of this.eventBindings.splice(0)) unsubscribe();
    this.webContents = null;
  }
}

/** The address as the main window gets it, which a longer one would block. The host keeps it whole, for a reload. */
export function sentUrl(url: string): string {
  return url.slice(0, MAX_SENT_URL_LENGTH);
}
