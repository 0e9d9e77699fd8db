import { invalidRequest } from './automation-errors.ts';

/** The keys that the agent can press, with their key codes. */
const KEY_CODES = new Map([
  ['Enter', 13],
  ['Tab', 9],
  ['Escape', 27],
  ['Backspace', 8],
  ['Delete', 46],
  ['ArrowUp', 38],
  ['ArrowDown', 40],
  ['ArrowLeft', 37],
  ['ArrowRight', 39],
  ['Home', 36],
  ['End', 35],
  ['PageUp', 33],
  ['PageDown', 34],
  ['Space', 32],
]);

/** Without its text Enter submits no form and Space types nothing. */
const KEY_TEXTS = new Map([
  ['Enter', '\r'],
  ['Space', ' '],
]);

export const KEY_NAMES = [...KEY_CODES.keys()];

export type KeyEvent = Record<string, unknown>;

/** The protocol's events for one press of a named key. */
export function keyEventsOf(name: string): KeyEvent[] {
  const keyCode = KEY_CODES.get(name);
  if (keyCode === undefined) throw invalidRequest(`Unsupported key: ${name}`);
  const key = name === 'Space' ? ' ' : name;
  return pressOf(
    { key, code: name, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode },
    KEY_TEXTS.get(name),
  );
}

export function pressOf(key: KeyEvent, text?: string): KeyEvent[] {
  return [
    { type: 'keyDown', ...key, text },
    { type: 'keyUp', ...key },
  ];
}

const CONTROL = 2;

/** The command is for pages that do not handle the keys themselves. */
export const SELECT_ALL = pressOf({
  key: 'a',
  code: 'KeyA',
  windowsVirtualKeyCode: 65,
  nativeVirtualKeyCode: 65,
  modifiers: CONTROL,
  commands: ['selectAll'],
});
