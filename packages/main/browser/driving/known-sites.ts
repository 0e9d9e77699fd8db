/** Who has made a tool call, as the agent server says. Another program may not tell. */
export interface ToolCaller {
  sessionID?: unknown;
  /** The model has decided on all calls of one message before it got the result of any. */
  messageID?: unknown;
  /** Whether the model gets the pictures. */
  seesImages?: unknown;
}

/** What an agent knew when it decided on its latest calls. Null once the tab has shown another site. */
export interface Decision {
  site: string | null;
}

interface Knowledge {
  site: string | null;
  /** The latest message with a call. */
  messageID: unknown;
  decision: Decision;
}

/**
 * The sites that agents know in one tab: the one whose outline or picture an agent has got last, or to whose address it has
 * gone itself. A page can lead to another site at any time, which must get no key that was meant for this one.
 */
export class KnownSites {
  /** By session: agents can share a tab, but each has seen only what it got itself. */
  private readonly agents = new Map<unknown, Knowledge>();

  /** Gives what the agent knew when it decided on a call that has just come. */
  decisionOn({ sessionID, messageID }: ToolCaller): Decision {
    const agent = this.agentOf(sessionID);
    if (messageID === undefined || messageID !== agent.messageID) {
      agent.messageID = messageID;
      agent.decision = { site: agent.site };
    }
    return agent.decision;
  }

  /** The agent has got the outline or the picture of a page. */
  noteLook({ sessionID }: ToolCaller, site: string): void {
    this.agentOf(sessionID).site = site;
  }

  /** The agent itself has gone to an address. Where that has led on, as in `shown`, does not count. */
  noteAddress({ sessionID }: ToolCaller, address: string, shown: string): void {
    const agent = this.agentOf(sessionID);
    const site = siteOf(address);
    agent.site = agent.decision.site = site === siteOf(shown) ? site : null;
  }

  /** After a way through another site, the first one may show a page that no agent expects. */
  noteNavigation(address: string): void {
    const shown = siteOf(address);
    for (const agent of this.agents.values()) {
      if (agent.site !== shown) agent.site = null;
      if (agent.decision.site !== shown) agent.decision.site = null;
    }
  }

  /** Every agent has to look at the page before it gets a key. */
  forget(): void {
    for (const agent of this.agents.values()) agent.site = agent.decision.site = null;
  }

  private agentOf(sessionID: unknown): Knowledge {
    const known = this.agents.get(sessionID) ?? { site: null, messageID: undefined, decision: { site: null } };
    this.agents.set(sessionID, known);
    return known;
  }
}

/** The origin of an address, or its scheme where it has none, as for local files and empty pages. */
export function siteOf(address: string): string {
  const { origin, protocol } = new URL(address);
  return origin === 'null' ? protocol : origin;
}
