/*
 * Turns an agent's JSON or Markdown definition into a description, a prompt and a flat list of
 * permission rules. Both formats are first reduced to the same pair of fields and body, so the
 * later checks apply to either. The three notations for permissions are then joined into one list,
 * and the action names are translated last. Input that fails a check throws, so a caller gets a
 * whole definition or none.
 */
import type { PermissionAction } from '@velmor/shared/agent-server/permission';
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { JSON_SCHEMA, loadAll } from 'js-yaml';
import { firstText } from '../../core/base/json-texts.ts';
import { splitFrontMatter } from '../skills/front-matter.ts';

export interface AgentRule {
  action: string;
  resource: string;
  effect: PermissionAction;
}

export interface AgentDefinition {
  description: string;
  /** The agent's prompt. */
  body: string;
  permissions: AgentRule[];
}

/**
 * Any other key makes the definition fail instead of being ignored. `name`, `mode` and `hidden`
 * are accepted but do not reach the result.
 */
const ALLOWED_KEYS = [
  'name',
  'description',
  'mode',
  'hidden',
  'prompt',
  'system',
  'permission',
  'permissions',
  'tools',
];
const ACTION_NAMES = new Map([
  ['task', 'subagent'],
  ['bash', 'shell'],
]);

export function parseAgentDefinition(
  bytes: Buffer,
  { format }: Pick<AgentTeamVersion, 'format'>,
  agentId: string,
): AgentDefinition {
  const text = new TextDecoder().decode(bytes);
  const { fields, body } = format === 'json' ? readJson(text, agentId) : readMarkdown(text);
  if (!isRecord(fields) || typeof fields.description !== 'string' || !body.trim())
    throw new Error('Agent 描述或提示词无效');
  if (Object.keys(fields).some((key) => !ALLOWED_KEYS.includes(key)))
    throw new Error('Agent 包含首版尚不支持的配置字段');
  // The rules keep this order: map, list, tools. For example, `tools: { bash: false }` ends as a
  // `deny` for `shell` on `*`.
  const rules = [...rulesOfMap(fields.permission), ...rulesOfList(fields.permissions), ...rulesOfTools(fields.tools)];
  return { description: fields.description.trim(), body: body.trim(), permissions: rules.map(withActionName) };
}

/** The configuration names two actions otherwise than their tools. */
export function withActionName(rule: AgentRule): AgentRule {
  // Names outside the map stay as they are, and the rule that was passed in is not changed.
  return { ...rule, action: ACTION_NAMES.get(rule.action) ?? rule.action };
}

function readJson(text: string, agentId: string) {
  const agents = fieldsOf(fieldsOf(JSON.parse(text)).agent);
  const ids = Object.keys(agents);
  // Exactly one agent may be defined, and it must be the chosen one; a second agent is refused,
  // not silently dropped.
  if (ids.length !== 1 || ids[0] !== agentId) throw new Error('Agent JSON 必须且只能定义所选 agent 标识');
  const { prompt, system } = fieldsOf(agents[agentId]);
  return { fields: agents[agentId], body: firstText(prompt, system) };
}

function readMarkdown(text: string) {
  const pieces = splitFrontMatter(text);
  if (!pieces) throw new Error('Agent Markdown 缺少 YAML frontmatter');
  // A few nested aliases grow into gigabytes.
  const [fields] = loadAll(pieces.block, { schema: JSON_SCHEMA, maxAliases: 0 });
  return { fields, body: pieces.body };
}

/** One effect for everything, or per tool an effect or a map from pattern to effect. */
function rulesOfMap(permission: unknown): AgentRule[] {
  if (permission === undefined) return [];
  const entriesOf = (value: unknown) => (isRecord(value) ? Object.entries(value) : [['*', value] as const]);
  return entriesOf(permission).flatMap(([action, patterns]) =>
    entriesOf(patterns).map(([resource, effect]) => {
      if (!isEffect(effect)) throw new Error('Agent permission 无效');
      return { action, resource, effect };
    }),
  );
}

function rulesOfList(permissions: unknown = []): AgentRule[] {
  // An absent list is empty by the default, but `null` is refused, and one invalid entry refuses
  // the whole list.
  if (!Array.isArray(permissions) || !permissions.every(isRule)) throw new Error('Agent permissions 无效');
  return permissions;
}

function rulesOfTools(tools: unknown = {}): AgentRule[] {
  if (!isRecord(tools) || Object.values(tools).some((offered) => typeof offered !== 'boolean')) {
    throw new Error('Agent tools 无效');
  }
  // Only `false` yields a rule. `true` grants nothing and leaves the tool to the other rules.
  return Object.keys(tools)
    .filter((tool) => !tools[tool])
    .map((action) => ({ action, resource: '*', effect: 'deny' }));
}

function isRule(value: unknown): value is AgentRule {
  const { action, resource, effect } = fieldsOf(value);
  return typeof action === 'string' && typeof resource === 'string' && isEffect(effect);
}

function isEffect(value: unknown): value is PermissionAction {
  return value === 'allow' || value === 'ask' || value === 'deny';
}
