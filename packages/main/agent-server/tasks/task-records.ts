import type { WorkTask, WorkTaskMessage, WorkTaskStatus } from '@velmor/shared/actions/work-task';
import type { MessagePart, ToolPart } from '@velmor/shared/agent-server/message';
import type { AgentSession, SessionMessage } from '@velmor/shared/agent-server/session';
import { parseAttachmentMarkers } from '@velmor/shared/attachment-marker';
import { stripMcpMarkers } from '@velmor/shared/mcp-marker';
import { firstText } from '../../core/base/json-texts.ts';

/** @param waits The run waits for the user's answer to a request. */
export function taskOf(session: AgentSession, prompt: string, waits: boolean): WorkTask {
  const { id, title, time, error } = session;
  return {
    id,
    title,
    prompt,
    status: statusOf(session, waits),
    messages: [],
    createdAt: time.created,
    updatedAt: time.updated,
    completedAt: time.completed,
    error,
  };
}

function statusOf({ status, outcome }: AgentSession, waits: boolean): WorkTaskStatus {
  if (!status || waits) return 'pending';
  if (status.type === 'busy') return 'running';
  return outcome === 'interrupted' ? 'cancelled' : (outcome ?? 'completed');
}

/** Splits a message of the agent into its texts and tool calls, in their order. */
export function taskMessagesOf({ info, parts }: SessionMessage): WorkTaskMessage[] {
  const timestamp = info.time.created;
  const shown = parts.filter(({ synthetic }) => !synthetic);
  if (info.role === 'user') {
    const content = shown.flatMap(writtenTextOf).join('\n').trim();
    return content ? [{ id: info.id, role: 'user', content, timestamp }] : [];
  }

  const messages: WorkTaskMessage[] = [];
  for (const part of shown) {
    const { id } = part;
    const last = messages.at(-1);
    if (part.type === 'tool') {
      const { status } = part.state;
      const isError = status === 'error' || (status === 'completed' ? false : undefined);
      messages.push({ id, role: 'tool', content: reportOf(part), timestamp, toolName: part.tool, isError });
    } else if (part.type === 'reasoning' && part.text) {
      messages.push({ id, role: 'assistant', content: '', thinkContent: part.text, timestamp });
    } else if (part.type === 'text' && part.text) {
      // An answer joins the reasoning before it in one message.
      if (last?.role === 'assistant' && last.content === '') last.content = part.text;
      else messages.push({ id, role: 'assistant', content: part.text, timestamp });
    }
  }
  return messages;
}

/**
 * The text as the user wrote it. A file's marker is replaced by the file's name, and a tool server's marker is removed.
 */
function writtenTextOf(part: MessagePart): string[] {
  if (part.type !== 'text') return [];
  const segments = parseAttachmentMarkers(stripMcpMarkers(part.text));
  return [segments.map((segment) => (segment.kind === 'text' ? segment.text : segment.info.filename)).join('')];
}

/** The subject of the call and its result. */
function reportOf({ state }: ToolPart): string {
  const { command, filePath, path, url, pattern } = state.input;
  const subject = firstText(command, filePath, path, url, pattern);
  const result = state.status === 'completed' ? state.output : state.status === 'error' ? state.error : '';
  return [subject, firstText(result, state.metadata?.output)].filter(Boolean).join('\n\n');
}
