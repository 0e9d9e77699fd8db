export type * from './shell.ts';
