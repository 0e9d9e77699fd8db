/* The file tree picks a file's icon by these lower-case extensions. */

export const codeFileExtensions: ReadonlySet<string> = new Set([
  ...'ts tsx js jsx mjs cjs py rs go java kt swift rb php c cpp h hpp cs'.split(' '),
  ...'sh bash zsh vue svelte html css scss sass less sql lua dart'.split(' '),
]);

/**
 * Files such as tsconfig.json end in one of these too, which is why whole names have to be looked
 * up first.
 */
export const configFileExtensions: ReadonlySet<string> = new Set(['json', 'jsonc', 'yaml', 'yml', 'toml']);

export const textFileExtensions: ReadonlySet<string> = new Set(['md', 'mdx', 'txt', 'log']);

/**
 * An entry has no leading dot, so a lookup with ".png" finds nothing.
 */
export const imageFileExtensions: ReadonlySet<string> = new Set('png jpg jpeg gif webp svg ico bmp'.split(' '));

/**
 * No extension is in two of these sets, so the order in which they are asked makes no difference.
 */
export const fontFileExtensions: ReadonlySet<string> = new Set(['ttf', 'otf', 'woff', 'woff2']);

/** Whole names, which come before the extensions. */
export const settingsFileNames: ReadonlySet<string> = new Set([
  ...'.gitignore .env .npmrc .eslintrc .prettierrc tsconfig.json package.json pnpm-workspace.yaml'.split(' '),
  ...'vite.config.ts vite.config.js tailwind.config.ts tailwind.config.js'.split(' '),
]);
