/* The file tree picks a file's icon by these lower-case extensions. */

/** @public */
export const codeFileExtensions: ReadonlySet<string> = new Set([
  ...'ts tsx js jsx mjs cjs py rs go java kt swift rb php c cpp h hpp cs'.split(' '),
  ...'sh bash zsh vue svelte html css scss sass less sql lua dart'.split(' '),
]);

/** @public */
export const configFileExtensions: ReadonlySet<string> = new Set(['json', 'jsonc', 'yaml', 'yml', 'toml']);

/** @public */
export const textFileExtensions: ReadonlySet<string> = new Set(['md', 'mdx', 'txt', 'log']);
