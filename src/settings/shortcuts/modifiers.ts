import { isApplePlatform } from '../../core/shortcuts';
import type { Modifier } from './keyboard-layout';

const order: readonly Modifier[] = ['Mod', 'Ctrl', 'Alt', 'Shift'];

/** The combinations of modifiers that are listed for a key. */
export function modifierLayers(apple = isApplePlatform()): readonly (readonly Modifier[])[] {
  const layers: Modifier[][] = [
    [],
    ['Mod'],
    ['Alt'],
    ['Shift'],
    ['Mod', 'Alt'],
    ['Mod', 'Shift'],
    ['Alt', 'Shift'],
    ['Mod', 'Alt', 'Shift'],
  ];
  return apple ? [...layers, ['Ctrl'], ['Ctrl', 'Mod'], ['Ctrl', 'Alt'], ['Ctrl', 'Shift']] : layers;
}

/** The shortcut of a key with these modifiers, such as "Mod+Shift+K". */
export function withModifiers(key: string, modifiers: Iterable<Modifier>): string {
  const held = new Set(modifiers);
  return [...order.filter((modifier) => held.has(modifier)), key].join('+');
}

/** "Ctrl+Shift", or "⇧⌘" on Apple platforms. */
export function modifierLabel(modifiers: Iterable<Modifier>, apple = isApplePlatform()): string {
  const held = new Set(modifiers);
  if (held.size === 0) return 'None';
  if (apple) {
    const symbols: [Modifier, string][] = [
      ['Ctrl', '⌃'],
      ['Alt', '⌥'],
      ['Shift', '⇧'],
      ['Mod', '⌘'],
    ];
    return symbols.map(([modifier, symbol]) => (held.has(modifier) ? symbol : '')).join('');
  }
  return order
    .filter((modifier) => held.has(modifier))
    .map((modifier) => (modifier === 'Mod' ? 'Ctrl' : modifier))
    .join('+');
}

/** The modifier of a key press, or undefined for any other key. */
export function modifierOf({ key }: KeyboardEvent, apple = isApplePlatform()): Modifier | undefined {
  if (key === 'Shift' || key === 'Alt') return key;
  if (key === 'Meta') return apple ? 'Mod' : undefined;
  if (key === 'Control') return apple ? 'Ctrl' : 'Mod';
  return undefined;
}
