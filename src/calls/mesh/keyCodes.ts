// Key codes for controlling a shared screen, which no screen of the app does yet. Presses are sent as the virtual-key
// codes of Windows. A key is named by its place on the keyboard, not by the character that it types.

const run = (prefix: string, names: Iterable<string | number>, first: number): [string, number][] =>
  [...names].map((name, at) => [prefix + name, first + at]);

const DIGITS = '0123456789';

// biome-ignore format: a table
const CODES = new Map<string, number>([
  ...run('Key', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ', 65),
  ...run('Digit', DIGITS, 48),
  ...run('Numpad', DIGITS, 96),
  ...run('F', [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12], 112),
  ['Backspace', 8], ['Tab', 9], ['Enter', 13], ['NumpadEnter', 13], ['Pause', 19], ['CapsLock', 20], ['Escape', 27],
  ['Space', 32], ['PageUp', 33], ['PageDown', 34], ['End', 35], ['Home', 36],
  ['ArrowLeft', 37], ['ArrowUp', 38], ['ArrowRight', 39], ['ArrowDown', 40], ['Insert', 45], ['Delete', 46],
  ['MetaLeft', 91], ['MetaRight', 92],
  ['ShiftLeft', 160], ['ShiftRight', 161], ['ControlLeft', 162], ['ControlRight', 163], ['AltLeft', 164], ['AltRight', 165],
  ['NumpadMultiply', 106], ['NumpadAdd', 107], ['NumpadSubtract', 109], ['NumpadDecimal', 110], ['NumpadDivide', 111],
  ['Semicolon', 186], ['Equal', 187], ['Comma', 188], ['Minus', 189], ['Period', 190], ['Slash', 191], ['Backquote', 192],
  ['BracketLeft', 219], ['Backslash', 220], ['BracketRight', 221], ['Quote', 222],
]);

/** Keys that were added to keyboards later, and share their code with an older key. */
// biome-ignore format: a table
const EXTENDED: ReadonlySet<string> = new Set([
  'ControlRight', 'AltRight', 'ArrowLeft', 'ArrowUp', 'ArrowRight', 'ArrowDown', 'Home', 'End', 'PageUp', 'PageDown',
  'Insert', 'Delete', 'NumpadDivide', 'NumpadEnter', 'MetaLeft', 'MetaRight',
]);

/** Control and Alt without a side, and Print Screen: no key sends them, only a button for special keys. */
const SPECIAL_KEY_ONLY_VKS: readonly number[] = [17, 18, 44];
const CONTROLLER_VKS: ReadonlySet<number> = new Set([...CODES.values(), ...SPECIAL_KEY_ONLY_VKS]);

export const codeToVk = (code: string): number | undefined => CODES.get(code);
export const isExtendedCode = (code: string): boolean => EXTENDED.has(code);
export const isControllerVk = (vk: number): boolean => CONTROLLER_VKS.has(vk);
