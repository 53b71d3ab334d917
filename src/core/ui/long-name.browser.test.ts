import { expect, test } from 'vitest';
import '../../styles/base.css';
import { buildElement } from './element';
import { buildLongName } from './long-name';
import './table/virtual-table.css';

test.each([
  ['Ep. #12 100%.wav', 300, [false, false]],
  ['Interview with Anna Bergmann 2.wav', 120, [true, false]],
])('truncates "%s" in %i px only where it does not fit', (name, width, expected) => {
  const cell = buildElement('div.virtual-table', { style: { width: `${width}px` } }, buildLongName(name));
  document.body.append(cell);
  const parts = [...cell.querySelectorAll('span')];
  expect(parts.map(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toEqual(expected);
});
