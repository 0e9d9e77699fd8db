/** The modes that the pages offer, in menu order. */
export const permissionModes = {
  smart: { label: 'permissionMode.smart', description: 'permissionMode.smartDesc' },
  allow: { label: 'permissionMode.allow', description: 'permissionMode.allowDesc' },
} as const;

export type OfferedMode = keyof typeof permissionModes;

/** The stored modes "ask" and "deny" are shown as "smart". */
export function normalizePermissionMode(value: unknown): OfferedMode {
  return value === 'allow' ? 'allow' : 'smart';
}
