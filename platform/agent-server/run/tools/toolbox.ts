import { matchesPattern } from '../permissions/permission-policy.ts';
import type { Finish, ToolOffer } from '../providers/model-protocol.ts';
import type { RunScope } from '../run-scope.ts';
import { automationTool } from './automation-tool.ts';
import { bashTool } from './bash-tool.ts';
import { editTool, writeTool } from './files/edit-tools.ts';
import { patchTool } from './files/patch-tool.ts';
import { readTool } from './files/read-tool.ts';
import { globTool, grepTool, listTool } from './files/search-tools.ts';
import { mcpTool } from './mcp-tool.ts';
import { officeTool } from './office-tool.ts';
import { questionTool } from './question-tool.ts';
import { skillTool } from './skill-tool.ts';
import { subAgentTool } from './subagent-tool.ts';
import { todoReadTool, todoWriteTool } from './todo-tools.ts';
import type { Tool } from './tool.ts';
import type { ToolCall } from './tool-call.ts';
import { nameForModel } from './tool-names.ts';
import { webFetchTool } from './webfetch-tool.ts';

const BUILT_IN: readonly Tool[] = [
  readTool,
  writeTool,
  editTool,
  patchTool,
  bashTool,
  globTool,
  grepTool,
  listTool,
  todoWriteTool,
  todoReadTool,
  questionTool,
  subAgentTool,
  skillTool,
  webFetchTool,
  automationTool,
  officeTool,
];

const MAX_CALLS_AT_ONCE = 8;

/** The tools of one run: which are offered, and in which order their calls are made. */
export class Toolbox {
  private tools = new Map<string, Tool>();
  private isListed = false;

  constructor(private readonly scope: RunScope) {}

  async offers(): Promise<ToolOffer[]> {
    if (!this.isListed) {
      const { mcp, folder, signal } = this.scope;
      const external = (await mcp.tools(folder, signal, this.isUnattended())).map(mcpTool);
      const taken = new Set(BUILT_IN.map(({ name }) => nameForModel(name)));
      const all = [...BUILT_IN, ...external.filter(({ name }) => !taken.has(name))];
      this.tools = new Map(all.filter((tool) => this.isOffered(tool)).map((tool) => [tool.name, tool]));
      this.isListed = true;
    }
    return [...this.tools.values()].map(({ name, description, inputSchema }) => ({
      name: nameForModel(name),
      description,
      inputSchema,
    }));
  }

  /** Resolves when no call runs any more. After an abort, calls that have not started are not changed. */
  async run(calls: readonly ToolCall[], finish: Finish): Promise<void> {
    for (const group of this.groupsOf(calls)) {
      if (this.scope.signal.aborted) return;
      for (const end of await Promise.allSettled(group.map((call) => this.runOne(call, finish)))) {
        if (end.status === 'rejected') throw end.reason;
      }
    }
  }

  /**
   * Whether the run started without a user who waits for the answer, or who could ask again when a tool was missing. Its
   * folder has often been idle before, so that all its MCP servers have to start first.
   */
  private isUnattended(): boolean {
    const { store, sessionID, userMessageID } = this.scope;
    const source = store.session(sessionID)?.source;
    // Only the first prompt of a scheduled job's session is the job's. The others are the user's questions about it.
    const isFirst = () => store.messages(sessionID, { before: userMessageID, limit: 1 }).length === 0;
    return source === 'digital-employee' || (source === 'cron' && isFirst());
  }

  private isOffered(tool: Tool): boolean {
    const { policy, agent, wishes } = this.scope;
    const names = [tool.name, nameForModel(tool.name), tool.permission ?? tool.name];
    const switchedOff = [agent.tools, wishes.tools]
      .flatMap((switches) => Object.entries(switches ?? {}))
      .some(([pattern, isOn]) => !isOn && names.some((name) => matchesPattern(pattern, name)));
    if (switchedOff || (tool.permission && policy.deniesAll(tool.permission, tool.judgedLike))) return false;
    return tool.isOffered?.(this.scope) ?? true;
  }

  /** A call that changes something runs alone, so that "edit, then run the tests" in one message works as written. */
  private groupsOf(calls: readonly ToolCall[]): ToolCall[][] {
    const isConcurrent = (call: ToolCall) => this.tools.get(call.tool)?.concurrent;
    const groups: ToolCall[][] = [];
    for (const call of calls) {
      const last = groups.at(-1);
      if (last && last.length < MAX_CALLS_AT_ONCE && [...last, call].every(isConcurrent)) last.push(call);
      else groups.push([call]);
    }
    return groups;
  }

  private async runOne(call: ToolCall, finish: Finish): Promise<void> {
    const tool = this.tools.get(call.tool);
    const input = call.input();
    if (!tool) {
      const names = [...this.tools.keys()].map(nameForModel).join(', ');
      call.giveUp(`There is no tool "${call.tool}" here. The tools are: ${names || 'none'}`);
    } else if (!input && finish === 'length') {
      call.giveUp('The call was cut off at your output limit and was not made. Do the work in smaller pieces.');
    } else if (!input) {
      call.giveUp('The arguments are not a valid JSON object, so the call was not made.');
    } else {
      await call.run(tool, input);
      if (tool.changesServers) this.isListed = false;
    }
  }
}
