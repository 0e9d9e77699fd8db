/** The classes that the chips of files, tools and MCP servers share. */
export const CHIP =
  'inline-flex h-5 max-w-55 shrink-0 items-center gap-1 whitespace-nowrap rounded-4 border border-line-2 bg-surface-2 px-1.5 align-middle text-cap text-ink-1 [text-autospace:no-autospace]';
