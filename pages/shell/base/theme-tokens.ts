/*
 * The one table of colours, sizes and shadows. The style variables, the utility classes and the kit's theme are all
 * made from it, so that a colour has one name everywhere: `--surface-2`, `bg-surface-2`, `colorOf('surface-2', dark)`.
 */

/** Light, dark. */
const colors = {
  /** Sidebar */
  frame: ['#f4f5f7', '#17191c'],
  /** Content, dialogs */
  surface: ['#ffffff', '#1d1f23'],
  /** Secondary surface: heads of cards and tables, chips */
  'surface-2': ['#f7f8fa', '#24272c'],
  /** Icon tiles, neutral badges, address field */
  'surface-3': ['#edeff3', '#2e3238'],
  /** Menus, toasts, request cards */
  raised: ['#ffffff', '#26292f'],
  /** Code, commands, diff lines */
  code: ['#f5f6f9', '#191b1f'],
  /** The user's message */
  bubble: ['#eef3fc', '#263146'],
  /** The groove of a segmented switch, and the part that is on */
  track: ['#e8eaee', '#101214'],
  thumb: ['#ffffff', '#2e3238'],
  /** Laid over any surface */
  hover: ['rgb(23 32 51 / 5%)', 'rgb(255 255 255 / 5.5%)'],
  selected: ['rgb(23 32 51 / 8%)', 'rgb(255 255 255 / 9%)'],
  press: ['rgb(23 32 51 / 9%)', 'rgb(255 255 255 / 10%)'],
  /** Behind dialogs */
  scrim: ['rgb(17 21 28 / 40%)', 'rgb(0 0 0 / 55%)'],

  /** Text */
  'ink-1': ['#1a1d23', '#e8eaed'],
  /** Secondary text, icons */
  'ink-2': ['#4a515e', '#b7bdc8'],
  /** Tertiary text, placeholders, headings of groups: the palest that may be read */
  'ink-3': ['#656c7a', '#959dab'],
  /** Disabled only */
  off: ['#a3a9b5', '#5f6672'],
  /** Dividers, cards */
  line: ['#e7e9ee', '#2d3036'],
  /** Fields, buttons */
  'line-2': ['#d5d9e0', '#3d4249'],
  /** Edge of empty tick boxes and radios */
  control: ['#838b99', '#757d8b'],

  /** Focus, switches, progress, underlines; never behind white text */
  accent: ['#3b82f6', '#3b82f6'],
  'accent-ring': ['rgb(59 130 246 / 22%)', 'rgb(59 130 246 / 35%)'],
  /** Filled buttons */
  'accent-solid': ['#2563eb', '#2563eb'],
  'accent-solid-hover': ['#1d55d6', '#2e6bee'],
  /** Links, blue text and icons */
  'accent-ink': ['#2059de', '#82b4ff'],
  /** Chosen option, blue badge */
  'accent-soft': ['#edf3fe', '#222e44'],
  'accent-line': ['#bfd4fb', '#34507f'],

  /** Done */
  ok: ['#137a39', '#5fcb8c'],
  'ok-soft': ['#ebf8f0', '#1e3128'],
  'ok-line': ['#bfe5cd', '#2f5440'],
  /** Waits for a person */
  warn: ['#965900', '#e5b04e'],
  'warn-soft': ['#fff8ea', '#302a1e'],
  'warn-line': ['#f2dfb4', '#574725'],
  /** Failed, destructive */
  bad: ['#c4302b', '#ff8f88'],
  'bad-soft': ['#fef1f0', '#3a2526'],
  'bad-line': ['#f6c9c6', '#683a3b'],
  /** Filled danger button */
  'bad-solid': ['#d92d20', '#d13a30'],
  /** Lights */
  'dot-ok': ['#1b9650', '#3cc277'],
  'dot-run': ['#c87a00', '#f2ae3d'],

  /** Tool calls */
  'tool-soft': ['#fffcf5', '#24231f'],
  'tool-line': ['#f0e8d6', '#3a3529'],
  /** Reasoning */
  think: ['#4f4bc9', '#a9a8ff'],
  'think-soft': ['#f7f7fe', '#232433'],
  'think-line': ['#e4e4f8', '#35365a'],
  /** A whole line of a diff; its text stays ink-1 */
  'diff-add': ['#e8f7ee', '#1c3227'],
  'diff-del': ['#fdeeed', '#3a2426'],
  'syntax-keyword': ['#6b45c6', '#c3a6ff'],
  'syntax-string': ['#18743b', '#86d6a2'],
  'syntax-number': ['#a04b00', '#f0b070'],
  'syntax-name': ['#2059de', '#8dbbff'],
  /** The icon of a skill without a logo */
  'skill-icon': ['#333333', '#b7bdc8'],

  /** These look alike in both themes */
  'settings-tab': ['#0a84ff', '#0a84ff'],
  'update-button': ['#1677ff', '#1677ff'],
  'window-close': ['#e81123', '#e81123'],
  /** The ground of the agent's drawings, and text on it or on a search mark */
  paper: ['#ffffff', '#ffffff'],
  'paper-ink': ['#1a1d23', '#1a1d23'],
  'search-mark': ['#fde047', '#fde047'],
  'search-mark-active': ['#fdba74', '#fdba74'],
} as const satisfies Record<string, readonly [light: string, dark: string]>;

export type ColorName = keyof typeof colors;

export const colorOf = (name: ColorName, dark: boolean): string => colors[name][dark ? 1 : 0];

/** Size, line height and, for headings, weight. Chinese sets the sizes: 12 px is the smallest Chinese text. */
export const textSizes = {
  /** Metadata, badges, group headings */
  cap: ['12px', '18px'],
  /** Lists, menus, toolbars, tables */
  row: ['13px', '20px'],
  /** Buttons, fields, forms, titles of rows and bars */
  ui: ['14px', '22px'],
  /** Answers */
  reading: ['14px', '24.5px'],
  /** Dialog title */
  title: ['16px', '24px', '600'],
  page: ['18px', '26px', '600'],
  /** Welcome line */
  hero: ['32px', '44px', '500'],
} as const satisfies Record<string, readonly [size: string, lineHeight: string, weight?: string]>;

/** 4 chips and tick boxes; 6 controls and rows; 8 menus, code, tables; 12 cards, dialogs; 16 composer, request cards. */
export const radii = [4, 6, 8, 12, 16] as const;

/** Only floating elements have a shadow. */
const shadows = {
  composer: ['0 1px 2px #1720330d', 'none'],
  floating: ['0 0 0 1px #1720330f, 0 10px 30px #17203324', '0 0 0 1px #ffffff12, 0 10px 30px #00000073'],
  dialog: ['0 0 0 1px #1720330d, 0 24px 64px #17203338', '0 0 0 1px #ffffff12, 0 24px 64px #00000099'],
} as const;

export const shadowNames = Object.keys(shadows) as (keyof typeof shadows)[];

/** The table as a style sheet: variables for both themes, and the utilities that read them. */
export function themeStyles(): string {
  const variables = (theme: 0 | 1) => [
    ...Object.entries(colors).map(([name, values]) => `--${name}: ${values[theme]};`),
    ...Object.entries(shadows).map(([name, values]) => `--${name}-shadow: ${values[theme]};`),
  ];
  const utilities = [
    ...Object.keys(colors).map((name) => `--color-${name}: var(--${name});`),
    ...shadowNames.map((name) => `--shadow-${name}: var(--${name}-shadow);`),
    ...radii.map((radius) => `--radius-${radius}: ${radius}px;`),
    ...Object.entries(textSizes).flatMap(([name, [size, lineHeight, weight]]: [string, readonly string[]]) => [
      `--text-${name}: ${size};`,
      `--text-${name}--line-height: ${lineHeight};`,
      ...(weight ? [`--text-${name}--font-weight: ${weight};`] : []),
    ]),
  ];
  return [
    rule(':root', ['color-scheme: light;', ...variables(0)]),
    // Copied text has the light colours: see light-copying.ts.
    rule(':root.dark:not([data-copying])', ['color-scheme: dark;', ...variables(1)]),
    rule('@theme inline', utilities),
  ].join('\n');
}

const rule = (head: string, lines: string[]) => `${head} {\n  ${lines.join('\n  ')}\n}`;
