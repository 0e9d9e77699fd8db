import type { PermissionAction } from '@velmor/shared/agent-server/permission';
import type { ConfiguredRule } from '../../configuration/configuration-contract.ts';

const STRICTNESS = { allow: 0, ask: 1, deny: 2 };

/** The rules of one run, in their order: configuration, agent, session. */
export class PermissionPolicy {
  constructor(
    private readonly rules: readonly ConfiguredRule[],
    private readonly ceiling?: PermissionPolicy,
  ) {}

  /** The rules for a sub-agent: the stricter result of its own rules and its caller's applies. */
  within(caller: PermissionPolicy): PermissionPolicy {
    return new PermissionPolicy(this.rules, caller);
  }

  /** The rules for one permission, each also with another form of its pattern. */
  withForms(permission: string, formOf: (pattern: string) => string): PermissionPolicy {
    const rules = this.rulesFor(permission).flatMap((rule) => [rule, { ...rule, pattern: formOf(rule.pattern) }]);
    return new PermissionPolicy(rules, this.ceiling?.withForms(permission, formOf));
  }

  /**
   * The last matching rule decides; `forms` are the ways in which the thing asked for can be written. Rules that came
   * from outside may make exceptions to each other, but never get below what the user's own rules have said.
   * @param like Another permission whose rules hold for this one too, unless the user's own rules name this one.
   */
  judge(permission: string, forms: readonly string[], like?: string): PermissionAction {
    let own: PermissionAction = 'allow';
    let verdict: PermissionAction = 'allow';
    for (const { pattern, action, onlyTightens } of this.rulesFor(permission, like)) {
      if (!forms.some((form) => matchesPattern(pattern, form))) continue;
      if (!onlyTightens) own = action;
      verdict = stricterOf(own, action);
    }
    return stricterOf(verdict, this.ceiling?.judge(permission, forms, like) ?? 'allow');
  }

  /** Whether the rules refuse every use of a tool. Each pattern is tested as a text, in place of what it matches. */
  deniesAll(permission: string, like?: string): boolean {
    const rules = [...this.rulesFor(permission, like), ...(this.ceiling?.rulesFor(permission, like) ?? [])];
    const samples = ['*', ...rules.map(({ pattern }) => pattern)];
    return samples.every((sample) => this.judge(permission, [sample], like) === 'deny');
  }

  private rulesFor(permission: string, like?: string): ConfiguredRule[] {
    const isNamed = this.rules.some((rule) => rule.permission === permission && !rule.onlyTightens);
    const names = ['*', permission, isNamed ? permission : like];
    return this.rules.filter((rule) => names.includes(rule.permission));
  }
}

export function stricterOf(one: PermissionAction, other: PermissionAction): PermissionAction {
  return STRICTNESS[other] > STRICTNESS[one] ? other : one;
}

/** A star matches any characters. Not a regular expression, because a foreign pattern could make one run for ever. */
export function matchesPattern(pattern: string, text: string): boolean {
  const [first = '', ...middle] = pattern.split('*');
  const last = middle.pop();
  if (last === undefined) return text === pattern;
  if (!text.startsWith(first)) return false;
  let position = first.length;
  for (const piece of middle) {
    const found = text.indexOf(piece, position);
    if (found < 0) return false;
    position = found + piece.length;
  }
  return text.length - last.length >= position && text.endsWith(last);
}
