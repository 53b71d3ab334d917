import { expect, test, vi } from 'vitest';
import { formatShortcut, isReservedShortcut, normalizeShortcut, shortcutFromEvent } from './shortcuts';

const press = (code: string, key: string, held = '') => ({
  code,
  key,
  ctrlKey: held.includes('ctrl'),
  metaKey: held.includes('meta'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
});

test.each([
  ['Shift+Mod+k', 'mod+shift+k', 'mod+shift+k'],
  ['Ctrl+Shift+K', 'mod+shift+k', 'ctrl+shift+k'],
  ['Cmd+K', 'k', 'mod+k'],
  ['Ctrl+Tab', 'mod+tab', 'ctrl+tab'],
  ['Mod++', 'mod++', 'mod++'],
  ['+', '+', '+'],
  ['Mod+Space', 'mod+ ', 'mod+ '],
  ['Esc', 'escape', 'escape'],
])('%s compares as %s, on Apple devices as %s', (text, elsewhere, apple) => {
  expect([normalizeShortcut(text, false), normalizeShortcut(text, true)]).toEqual([elsewhere, apple]);
});

test.each([
  ['Shift+8', press('Digit8', '*', 'shift')],
  ['Shift+/', press('Slash', '?', 'shift')],
  ['Mod+Shift+K', press('KeyK', 'K', 'ctrl shift')],
  ['Alt+`', press('Backquote', '`', 'alt')],
  ['ArrowLeft', press('ArrowLeft', 'ArrowLeft')],
  ['Mod++', press('NumpadAdd', '+', 'ctrl')],
  ['Space', press('Space', ' ')],
  ['Mod+Z on a German keyboard', press('KeyY', 'z', 'ctrl')],
  ['Mod+Z on a French keyboard', press('KeyW', 'z', 'ctrl')],
  ['Mod+, on a French keyboard', press('KeyM', ',', 'ctrl')],
  ['Alt+, on a French keyboard', { ...press('KeyM', ',', 'alt'), keyCode: 188 }],
  ['Mod+Z on a Dvorak keyboard', press('Slash', 'z', 'ctrl')],
  ['Mod+Z on a Russian keyboard', press('KeyZ', 'я', 'ctrl')],
  ['+ on a German keyboard', press('BracketRight', '+')],
  ['+ on a Swedish keyboard', press('Minus', '+')],
  ['- on a Spanish keyboard', press('Slash', '-')],
  ['- on a French keyboard', press('Digit6', '-')],
  ['Mod+4 on a French keyboard', press('Digit4', "'", 'ctrl')],
  ['Alt+P on an Apple keyboard', press('KeyP', 'π', 'alt')],
  ['Alt+Z on a French Apple keyboard', { ...press('KeyW', 'Â', 'alt'), keyCode: 90 }],
])('%s matches its key press', (text, event) => {
  expect(shortcutFromEvent(event, false)).toBe(normalizeShortcut(text.split(' on ')[0], false));
});

test('AltGr types the signs of shortcuts, and is Control with Alt for letters on Windows', () => {
  const shortcutsOn = (platform: string) => {
    vi.stubGlobal('navigator', { platform });
    return [
      ['Digit9', ']'],
      ['Digit0', '}'],
      ['KeyO', 'ó'],
    ].map(([code, key]) => shortcutFromEvent({ ...press(code, key), getModifierState: () => true }));
  };
  expect(shortcutsOn('Linux x86_64')).toEqual([']', '}', 'ó']);
  expect(shortcutsOn('Win32')).toEqual([']', '}', 'mod+alt+o']);
  vi.unstubAllGlobals();
});

test.each([
  ['Mod+Shift+K', 'Ctrl+Shift+K', '⇧⌘K'],
  ['Shift+Mod+K', 'Shift+Ctrl+K', '⇧⌘K'],
  ['Ctrl+Alt+ArrowUp', 'Ctrl+Alt+↑', '⌃⌥↑'],
  ['Mod+Ctrl+PageUp', 'Ctrl+PageUp', '⌃⌘PageUp'],
  ['Space', 'Space', 'Space'],
  ['mod+f9', 'Ctrl+F9', '⌘F9'],
  ['', '', ''],
])('%s shows as %s, on Apple devices as %s', (text, elsewhere, apple) => {
  expect([formatShortcut(text, false), formatShortcut(text, true)]).toEqual([elsewhere, apple]);
});

test.each([
  ['F11', true, true],
  ['Mod+W', true, true],
  ['Ctrl+Tab', true, true],
  ['Mod+M', false, true],
  ['Alt+F4', true, false],
  ['Alt+W', false, false],
])('%s is reserved: %s, on Apple devices %s', (text, elsewhere, apple) => {
  expect([isReservedShortcut(text, false), isReservedShortcut(text, true)]).toEqual([elsewhere, apple]);
});
