/** The parts of a key press that shortcuts look at. */
export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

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
const reservedOnApple = shortcutSet('ctrl+tab ctrl+shift+tab mod+m mod+h mod+alt+h mod+` mod+shift+`');
const reservedElsewhere = shortcutSet('mod+tab mod+shift+tab mod+pageup mod+pagedown mod+shift+q alt+f4');
/** It opens a private window. */
const reservedInFirefox = 'mod+shift+p';

export function isApplePlatform(): boolean {
  const { platform = '', userAgent = '' } = globalThis.navigator ?? {};
  return /Mac|iPhone|iPad/.test(platform || userAgent);
}

/** "Shift+Mod+K" and "Ctrl+Shift+K" both become "mod+shift+k": the form in which shortcuts compare. */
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

/** Keys that make no shortcut by themselves. */
export const loneKeys: ReadonlySet<string> = new Set([
  'Shift',
  'Control',
  'Alt',
  'AltGraph',
  'Meta',
  'CapsLock',
]);

export function shortcutFromEvent(event: KeyPress, apple = isApplePlatform()): string {
  const mod = apple ? event.metaKey : event.ctrlKey;
  return joinShortcut(mod, apple && event.ctrlKey, event.altKey, event.shiftKey, getEventKeyName(event));
}

/**
 * The key by what is printed on it, as menus name it: a letter or a sign. Where it types neither, it goes by its place
 * on the keyboard, so that Cyrillic, Shift with digits and signs, and Option on Apple devices reach the same commands.
 */
export function getEventKeyName({ code, key = '', altKey, shiftKey }: KeyPress): string {
  if (/^[a-z]$/i.test(key)) return key.toLowerCase();
  const [, letter, digit] = /^(?:Key([A-Z])|Digit([0-9]))$/.exec(code) ?? [];
  const isSign = /^[!-/:-@[-`{-~]$/.test(key);
  // Some layouts have punctuation where US keyboards have this letter, and the letter on another key.
  if (letter) return isSign && !altKey ? key : letter.toLowerCase();
  // French keyboards have the digits above the signs. Nobody looks for a number under the minus.
  if (digit) return key === '-' && !shiftKey && !altKey ? key : digit;
  if (isSign && !shiftKey) return key;
  return punctuationCodes[code] ?? key.toLowerCase();
}

/** Whether the browser knows a key well enough to tell it from others. */
export function hasKeyName(event: KeyPress): boolean {
  return !['', 'dead', 'process', 'unidentified'].includes(getEventKeyName(event));
}

/** What menus and tooltips show: "Ctrl+Shift+K", or the platform's symbols on Apple devices. */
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

/** Whether the browser or the system keeps this shortcut for itself. */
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
