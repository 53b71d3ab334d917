import { expect, test } from 'vitest';
import type { App } from '../app';
import type { Command } from '../command';
import { buildMenuItems, groupAlphabetically, type MenuEntry, type MenuItem, pruneMenu } from './menu-items';

const commands: Record<string, Partial<Command>> = {
  cut: { label: 'Cut' },
  paste: { label: 'Paste', enabled: () => false },
  loop: { label: 'Loop', checked: () => false },
};
const app = {
  commands: {
    get: (id: string) => commands[id],
    label: (id: string) => commands[id]?.label,
    shortcutLabel: () => '',
    isEnabled: (id: string) => !commands[id]?.enabled,
    isChecked: () => false,
  },
} as unknown as App;

/** A menu as text: "-" for separators, "(x)" for disabled items, "[ ]" for check items. */
function outline(items: readonly MenuItem[]): string {
  return items
    .map((item) => {
      if (item.type === 'sep') return '-';
      if (item.type === 'sub') return `${item.label} > ${outline(item.items)};`;
      const label = item.checked === false ? `[ ]${item.label}` : item.label;
      return item.enabled === false ? `(${label})` : label;
    })
    .join(' ');
}

test.each<[string, MenuEntry[], string, string]>([
  [
    'separators are only kept between items',
    ['-', 'cut', '-', 'gone', '-', 'loop', '-'],
    'Cut - [ ]Loop',
    'Cut - [ ]Loop',
  ],
  ['disabled items are left out of context menus', ['cut', '-', 'paste'], 'Cut - (Paste)', 'Cut'],
  ['a submenu of unknown commands is left out', [{ label: 'More', submenu: ['gone', '-'] }], '', ''],
  [
    'a dynamic submenu without items shows "None"',
    [{ label: 'Recent', items: () => [] }],
    'Recent > (None);',
    '',
  ],
  [
    'surplus separators of dynamic submenus are removed, too',
    [{ label: 'Into', items: () => [{ type: 'sep' }, { type: 'cmd', label: 'New' }] }],
    'Into > New;',
    'Into > New;',
  ],
  ['entries expand in place', ['cut', { expand: () => ['-', 'loop'] }], 'Cut - [ ]Loop', 'Cut - [ ]Loop'],
  [
    'a label in the menu overrides that of the command',
    [
      { id: 'cut', label: 'Cut Out' },
      { id: 'gone', label: 'Gone' },
    ],
    'Cut Out',
    'Cut Out',
  ],
])('%s', (_name, entries, menu, contextMenu) => {
  const items = buildMenuItems(app, entries);
  expect(outline(items)).toBe(menu);
  expect(outline(pruneMenu(items))).toBe(contextMenu);
});

test('a long list splits into groups of whole letters', () => {
  const labels = (counts: Record<string, number>) =>
    Object.entries(counts).flatMap(([letter, count]) =>
      Array.from({ length: count }, (_, index) => ({ label: `${letter}${index}` })),
    );
  const groups = (counts: Record<string, number>) =>
    groupAlphabetically(labels(counts)).map(({ label, items }) => [label, items.length]);
  expect(groups({ d: 3, C: 4, A: 5, B: 6 })).toEqual([
    ['A–B', 11],
    ['C–D', 7],
  ]);
  expect(groups({ A: 2, S: 20 })).toEqual([
    ['A', 2],
    ['S', 20],
  ]);
});
