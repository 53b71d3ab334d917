import { expect, test } from 'vitest';
import { updateIxml } from './ixml';
import { utf8Bytes, utf8Text } from './text';

const notes = (rate: number, high: number, low: number) =>
  `<BWFXML><NOTE>Tür</NOTE><SPEED><FILE_SAMPLE_RATE>${rate}</FILE_SAMPLE_RATE>` +
  `<TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_HI>${high}</TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_HI>` +
  `<TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_LO>${low}</TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_LO>` +
  `<TIMESTAMP_SAMPLE_RATE>${rate}</TIMESTAMP_SAMPLE_RATE></SPEED></BWFXML>`;

test.each([
  ['of another time', { bextTimeRef: `${2 ** 32 + 5}` }, notes(96_000, 1, 5)],
  ['of the same time', { bextTimeRef: '7' }, notes(48_000, 0, 7)],
  ['without a time', {}, notes(48_000, 0, 7)],
])('iXML notes contain the start time of the file: one %s', (_, record, expected) => {
  expect(utf8Text(updateIxml(utf8Bytes(notes(48_000, 0, 7)), record, 96_000))).toBe(expected);
});
