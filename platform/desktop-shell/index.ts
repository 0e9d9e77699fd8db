export { createDesktopShell } from './desktop-shell.ts';
export type * from './page-contract.ts';
export type * from './shell.ts';
export type * from './update-contract.ts';
