import { expect, test } from 'vitest';
import {
  createLayoutColumn as column,
  createLayoutGroup as group,
  insertBeside,
  type LayoutNode,
  layoutGroups,
  normalizeLayout,
  readLayout,
  createLayoutRow as row,
} from './layout';

const known = new Set(['editor', 'files', 'history', 'levels', 'selection']);

test.each<[string, LayoutNode, LayoutNode | null]>([
  [
    'removes unknown and duplicate panels, and empty groups',
    row([column([group(['gone']), group(['files', 'gone', 'files'], 'gone')]), group(['editor', 'files'])]),
    row([group(['files']), group(['editor'])]),
  ],
  [
    'flattens a row in a row in proportion',
    row([group(['files']), row([group(['editor']), group(['levels'])], [1, 3])], [1, 2]),
    row([group(['files']), group(['editor']), group(['levels'])], [1, 0.5, 1.5]),
  ],
  [
    'replaces invalid weights by 1',
    row([group(['files']), group(['editor'])], [0]),
    row([group(['files']), group(['editor'])]),
  ],
  ['returns null if no panel is left', column([group(['gone'])]), null],
])('%s', (_name, layout, expected) => {
  expect(normalizeLayout(layout, known)).toEqual(expected);
});

test('insertBeside halves the space of a group, or wraps it in a new split', () => {
  const levels = group(['levels']);
  const history = group(['history']);
  const bottom = row([levels, group(['selection'])], [1100, 365]);
  expect(insertBeside(bottom, levels, history, 'left')).toEqual(
    row([history, levels, group(['selection'])], [550, 550, 365]),
  );
  const files = group(['files']);
  expect(insertBeside(bottom, levels, files, 'top')).toEqual(
    row([history, column([files, levels]), group(['selection'])], [550, 550, 365]),
  );
  expect(insertBeside(files, files, levels, 'right')).toEqual(row([files, levels]));
});

test('readLayout returns a valid layout or null', () => {
  const damaged = {
    t: 'row',
    c: [null, { t: 'group', tabs: ['files', 7], a: 7 }, { t: 'col' }, { t: 'group', tabs: ['editor'] }],
    s: [1, '2', 3, Infinity],
  };
  expect(readLayout(damaged)).toEqual(row([group(['files']), group(['editor'])]));
  for (const stored of [null, 'row', [], { t: 'row' }, { t: 'row', c: [3] }, { t: 'group' }]) {
    expect(readLayout(stored)).toBeNull();
  }
  expect(layoutGroups(readLayout(damaged)!).map(({ a }) => a)).toEqual(['files', 'editor']);
});
