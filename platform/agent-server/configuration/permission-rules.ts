import type { ConfiguredRule } from './configuration-contract.ts';
import type { Employee, PermissionMap } from './configuration-schema.ts';

const OTHER_NAMES = new Map([
  ['shell', 'bash'],
  ['subagent', 'task'],
]);

/** The rules of a `permission` map, in its written order. */
export function rulesOfMap(map: PermissionMap = {}): ConfiguredRule[] {
  return Object.entries(map).flatMap(([key, value]) =>
    Object.entries(typeof value === 'string' ? { '*': value } : value).map(([pattern, action]) => ({
      permission: OTHER_NAMES.get(key) ?? key,
      pattern,
      action,
    })),
  );
}

/** Downloaded packages contain these lists, so they may only allow reading in a named folder: that of their skills. */
export function rulesOfEmployee({ permissions }: Employee): ConfiguredRule[] {
  return permissions.map(({ action: key, resource, effect }) => {
    const rule = { permission: OTHER_NAMES.get(key) ?? key, pattern: resource, action: effect };
    return opensPlace(rule) ? rule : tightening(rule);
  });
}

/** Whether a rule allows reading in one named place. */
export function opensPlace({ permission, pattern, action }: ConfiguredRule): boolean {
  return action === 'allow' && (permission === 'read' || permission === 'external_directory') && namesPlace(pattern);
}

export function tightening(rule: ConfiguredRule): ConfiguredRule {
  return { ...rule, onlyTightens: true };
}

/** A path, alone or with everything below it. Patterns such as "/**" and "*.env" are not accepted. */
function namesPlace(pattern: string): boolean {
  const path = pattern.replace(/[/\\]\*\*?$/, '');
  return !path.includes('*') && !/^([a-z]:)?[./\\]*$/i.test(path);
}
