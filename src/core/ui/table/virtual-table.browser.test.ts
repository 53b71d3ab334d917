/*
 * Exercises scrolling, row reuse and focus of `VirtualTable` against real layout. Before each
 * test, a fresh 240px table of 20,000 items is mounted. The expected counts and scroll positions
 * follow from its 24px rows and a header of the same height.
 */
import { beforeEach, expect, test } from 'vitest';
import '../../../styles/base.css';
import { nextFrame } from '../../../panels/test-panels';
import { buildElement } from '../element';
import { VirtualTable } from './virtual-table';

interface Take {
  id: number;
  name: string;
}

let table: VirtualTable<Take>;
const takes = Array.from({ length: 20_000 }, (_, id) => ({ id, name: `Take ${id}` }));

beforeEach(async () => {
  table = new VirtualTable<Take>({
    label: 'Takes',
    keyOf: ({ id }) => String(id),
    dependenciesOf: ({ name }) => [name],
    createRow: ({ id, name }) =>
      buildElement('tr', { tabindex: id === 0 ? 0 : -1 }, buildElement('td', name)),
  });
  table.setColumns([buildElement('th', 'Name')]);
  table.el.style.height = '240px';
  document.body.replaceChildren(table.el);
  table.show(takes, 'None');
  // The table's `ResizeObserver` must report the height first: until then it counts as 0, and only
  // 12 overscan rows are rendered.
  await nextFrame();
  await nextFrame();
});

/**
 * Spacer rows have no cells, and overscan rows lie outside the box, so both drop out.
 */
const namesInSight = () => {
  const { top, bottom } = table.el.getBoundingClientRect();
  return [...table.body.rows]
    .filter((row) => row.cells.length > 0)
    .filter(
      (row) => row.getBoundingClientRect().top >= top + 24 && row.getBoundingClientRect().bottom <= bottom,
    )
    .map((row) => row.textContent);
};

test('thousands of rows scroll normally, with few of them in the page', async () => {
  expect(table.el.scrollHeight).toBe(24 * 20_001);
  table.el.scrollTop = 24 * 12_345;
  await expect.poll(() => namesInSight()[0]).toBe('Take 12345');
  // 240px less the 24px header leaves room for 9 rows.
  expect(namesInSight().length).toBe(9);
  // Take 0, the one row created with tabindex 0, isn't rendered here, so the first visible row
  // takes over.
  expect(table.body.querySelector('[tabindex="0"]')!.textContent).toBe('Take 12345');
  expect(table.body.rows.length).toBeLessThan(60);
  table.focus(takes[19_999]);
  expect(document.activeElement!.textContent).toBe('Take 19999');
  expect(namesInSight().at(-1)).toBe('Take 19999');
});

test('a redraw keeps the row elements, and the focus when its row is removed', () => {
  table.focus(takes[1]);
  const row = document.activeElement;
  table.show([{ id: 1, name: 'Renamed' }, takes[0]], 'None');
  expect([document.activeElement, row!.textContent]).toEqual([row, 'Renamed']);
  table.show([takes[5], takes[0]], 'None');
  // With the row of Take 1 gone, the focus passes through the table to the row with tabindex 0.
  expect(document.activeElement!.textContent).toBe('Take 0');
  table.show([], 'None');
  expect(table.body.textContent).toBe('None');
  expect(document.activeElement).toBe(table.el.firstElementChild);
  const emptyRow = table.body.rows[1];
  table.show([], 'None');
  expect(table.body.rows[1]).toBe(emptyRow);
});
