/** The properties of a keyboard event that determine its shortcut. */
export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> &
  Partial<Pick<KeyboardEvent, 'keyCode' | 'getModifierState'>>;

const keyAliases: Record<string, string> = {
  esc: 'escape',
  del: 'delete',
  space: ' ',
  plus: '+',
  return: 'enter',
};

const punctuationCodes: Record<string, string> = {
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Slash: '/',
  Period: '.',
  Comma: ',',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  NumpadAdd: '+',
  NumpadSubtract: '-',
  Space: ' ',
};

const keyLabels: Record<string, string> = {
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
  delete: 'Del',
  backspace: '⌫',
  escape: 'Esc',
  enter: '↵',
  ' ': 'Space',
  space: 'Space',
  tab: 'Tab',
  pageup: 'PageUp',
  pagedown: 'PageDown',
};

const reservedEverywhere = shortcutSet('mod+n mod+shift+n mod+t mod+shift+t mod+w mod+shift+w mod+q f11');
const reservedOnApple = shortcutSet(
  'ctrl+tab ctrl+shift+tab mod+alt+arrowleft mod+alt+arrowright mod+m mod+h mod+alt+h mod+` mod+shift+`',
);
const reservedElsewhere = shortcutSet('mod+tab mod+shift+tab mod+pageup mod+pagedown mod+shift+q alt+f4');
/** Opens a private window. */
const reservedInFirefox = 'mod+shift+p';

export function isApplePlatform(): boolean {
  const { platform = '', userAgent = '' } = globalThis.navigator ?? {};
  return /Mac|iPhone|iPad/.test(platform || userAgent);
}

/**
 * Returns the canonical form of a shortcut, for comparisons: "Shift+Mod+K" and "Ctrl+Shift+K" both become
 * "mod+shift+k".
 */
export function normalizeShortcut(text: string, apple = isApplePlatform()): string {
  const parts = splitShortcut(text);
  const key = parts.pop()!.toLowerCase();
  const held = new Set(parts.map((part) => part.toLowerCase()));
  const mod = held.has('mod') || (apple ? held.has('cmd') || held.has('meta') : held.has('ctrl'));
  return joinShortcut(
    mod,
    apple && held.has('ctrl'),
    held.has('alt'),
    held.has('shift'),
    keyAliases[key] ?? key,
  );
}

/** Modifier keys, which are no shortcut by themselves. */
export const modifierKeys: ReadonlySet<string> = new Set([
  'Shift',
  'Control',
  'Alt',
  'AltGraph',
  'Meta',
  'CapsLock',
]);

export function shortcutFromEvent(event: KeyPress, apple = isApplePlatform()): string {
  const isCtrlAlt = isCtrlAltLetter(event);
  const mod = apple ? event.metaKey : event.ctrlKey || isCtrlAlt;
  const alt = event.altKey || isCtrlAlt;
  return joinShortcut(mod, apple && event.ctrlKey, alt, event.shiftKey, getEventKeyName(event));
}

/**
 * Names a key by the letter or punctuation that it types, as menus do. If it types neither, the physical key counts, so
 * that shortcuts also work on Cyrillic keyboards, and with Shift and digits.
 */
export function getEventKeyName(event: KeyPress): string {
  const { code, key = '', keyCode = 0, altKey, shiftKey } = event;
  if (/^[a-z]$/i.test(key)) return key.toLowerCase();
  // AltGr types signs, such as "[" on the 8 of German keyboards. These count, and not the 8.
  if (isAltGrHeld(event) && !isCtrlAltLetter(event)) return key.toLowerCase();
  // Option types other characters on Apple keyboards. Only the key code depends on what is printed on the key.
  const printed = altKey && printedCharacter(keyCode);
  if (printed) return printed;
  const [, letter, digit] = /^(?:Key([A-Z])|Digit([0-9]))$/.exec(code) ?? [];
  const isSign = /^[!-/:-@[-`{-~]$/.test(key);
  // Some layouts have punctuation where US keyboards have this letter, and the letter on another key.
  if (letter) return isSign && !altKey ? key : letter.toLowerCase();
  // French keyboards type punctuation by the digit keys. These count as digits, except for the minus, which nobody
  // expects to be a number.
  if (digit) return key === '-' && !shiftKey && !altKey ? key : digit;
  if (isSign && !shiftKey) return key;
  return punctuationCodes[code] ?? key.toLowerCase();
}

/** Returns the letter, comma or period with this key code. Those of other signs differ between browsers. */
function printedCharacter(keyCode: number): string | undefined {
  if (keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode).toLowerCase();
  return { 188: ',', 190: '.' }[keyCode];
}

/** Firefox also reports Option on Apple keyboards as AltGr, but as Alt as well. */
function isAltGrHeld(event: KeyPress): boolean {
  return !event.altKey && event.getModifierState?.('AltGraph') === true;
}

/**
 * Whether Control and Alt are held with a letter. On Windows, they do the same as AltGr, and browsers only report that if
 * it types a letter, such as "ó" by the O of British keyboards.
 */
function isCtrlAltLetter(event: KeyPress): boolean {
  return isAltGrHeld(event) && /^\p{L}$/u.test(event.key) && navigator.platform.startsWith('Win');
}

/** Whether the browser identifies the key. It doesn't for dead keys and those that an input method processes. */
export function hasKeyName(event: KeyPress): boolean {
  return !['', 'dead', 'process', 'unidentified'].includes(getEventKeyName(event));
}

/** Formats a shortcut for menus and tooltips: "Ctrl+Shift+K", or the platform's symbols on Apple devices. */
export function formatShortcut(text: string, apple = isApplePlatform()): string {
  if (!text) return '';
  const parts = splitShortcut(text);
  const key = parts.pop()!;
  const keyLabel = keyLabels[key.toLowerCase()] ?? key[0].toUpperCase() + key.slice(1);
  const modifiers = parts.map((part) => part.toLowerCase());
  if (apple) {
    const command = modifiers.includes('mod') || modifiers.includes('cmd');
    const symbols = [
      modifiers.includes('ctrl') && '⌃',
      modifiers.includes('alt') && '⌥',
      modifiers.includes('shift') && '⇧',
      command && '⌘',
    ];
    return symbols.filter(Boolean).join('') + keyLabel;
  }
  const names = modifiers.map((name) => ({ alt: 'Alt', shift: 'Shift' })[name] ?? 'Ctrl');
  return [...new Set(names), keyLabel].join('+');
}

/** Whether the browser or the operating system reserves this shortcut. */
export function isReservedShortcut(text: string, apple = isApplePlatform()): boolean {
  const shortcut = normalizeShortcut(text, apple);
  if (shortcut === reservedInFirefox) return /Firefox/.test(globalThis.navigator?.userAgent);
  return reservedEverywhere.has(shortcut) || (apple ? reservedOnApple : reservedElsewhere).has(shortcut);
}

function shortcutSet(shortcuts: string): Set<string> {
  return new Set(shortcuts.split(' '));
}

/** Splits at every "+" but the last character, which is then the plus key itself. */
function splitShortcut(text: string): string[] {
  return text.split(/\+(?!$)/).map((part) => (part === ' ' ? part : part.trim()));
}

function joinShortcut(mod: boolean, ctrl: boolean, alt: boolean, shift: boolean, key: string): string {
  return [mod && 'mod', ctrl && 'ctrl', alt && 'alt', shift && 'shift', key].filter(Boolean).join('+');
}
