/*
 * Carries the required MCP servers that are not connected and names them as "slug@version" in its
 * message.
 */
import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';

export class MissingRequiredMcpsError extends Error {
  constructor(readonly requiredMcps: RequiredTeamMcp[]) {
    const names = requiredMcps.map(({ slug, version }) => `${slug}@${version}`).join('、');
    super(`必需 MCP 未连接：${names}。请先在当前项目安装或完成授权后重试`);
  }
}
