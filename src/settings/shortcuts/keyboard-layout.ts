import { isApplePlatform } from '../../core/shortcuts';

export type Modifier = 'Mod' | 'Ctrl' | 'Alt' | 'Shift';

/** A key of the virtual keyboard. `width` is relative to a letter key. Without `key` and `modifier` it is a gap. */
export interface BoardKey {
  readonly key?: string;
  readonly modifier?: Modifier;
  readonly caption: string;
  readonly width: number;
}

const key = (name: string, caption = name, width = 1): BoardKey => ({ key: name, caption, width });
const keys = (names: string): BoardKey[] => names.split(' ').map((name) => key(name));
const gap = (width: number, caption = ''): BoardKey => ({ caption, width });
const modifier = (name: Modifier, caption: string, width: number): BoardKey => ({
  modifier: name,
  caption,
  width,
});

/** The rows of an English keyboard, with the navigation keys on the right. All rows have the same width. */
export function keyboardLayout(apple = isApplePlatform()): readonly (readonly BoardKey[])[] {
  const main: BoardKey[][] = [
    [
      key('Escape', 'Esc'),
      gap(1),
      ...keys('F1 F2 F3 F4'),
      gap(0.5),
      ...keys('F5 F6 F7 F8'),
      gap(0.5),
      ...keys('F9 F10 F11 F12'),
    ],
    [...keys('` 1 2 3 4 5 6 7 8 9 0 - ='), key('Backspace', '⌫ delete', 2)],
    [key('Tab', 'Tab ⇥', 1.5), ...keys('Q W E R T Y U I O P [ ]'), key('\\', '\\', 1.5)],
    [gap(1.75, 'caps'), ...keys("A S D F G H J K L ; '"), key('Enter', 'return ↵', 2.25)],
    [modifier('Shift', '⇧ shift', 2.25), ...keys('Z X C V B N M , . /'), modifier('Shift', '⇧ shift', 2.75)],
    apple
      ? [
          modifier('Ctrl', '⌃ control', 1.25),
          modifier('Alt', '⌥ option', 1.25),
          modifier('Mod', '⌘ command', 1.5),
          key('Space', 'Space', 7),
          modifier('Mod', '⌘ command', 1.5),
          modifier('Alt', '⌥ option', 1.25),
          modifier('Ctrl', '⌃ control', 1.25),
        ]
      : [
          modifier('Mod', 'Ctrl', 1.5),
          gap(1.25),
          modifier('Alt', 'Alt', 1.25),
          key('Space', 'Space', 7),
          modifier('Alt', 'Alt', 1.25),
          gap(1.25),
          modifier('Mod', 'Ctrl', 1.5),
        ],
  ];
  const navigation: readonly (readonly BoardKey[])[] = [
    [gap(3)],
    [gap(1), key('Home'), key('PageUp', 'Page Up')],
    [key('Delete', apple ? 'Fwd Del' : 'Del'), key('End'), key('PageDown', 'Page Down')],
    [gap(3)],
    [gap(1), key('ArrowUp', '↑'), gap(1)],
    [key('ArrowLeft', '←'), key('ArrowDown', '↓'), key('ArrowRight', '→')],
  ];
  return main.map((row, i) => [...row, gap(0.5), ...navigation[i]]);
}
