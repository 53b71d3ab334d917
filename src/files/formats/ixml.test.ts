import { expect, test } from 'vitest';
import { updateIxml } from './ixml';
import { utf8Bytes, utf8Text } from './text';

const ixml = (rate: number, high: number, low: number) =>
  `<BWFXML><NOTE>Tür</NOTE><SPEED><FILE_SAMPLE_RATE>${rate}</FILE_SAMPLE_RATE>` +
  `<TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_HI>${high}</TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_HI>` +
  `<TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_LO>${low}</TIMESTAMP_SAMPLES_SINCE_MIDNIGHT_LO>` +
  `<TIMESTAMP_SAMPLE_RATE>${rate}</TIMESTAMP_SAMPLE_RATE></SPEED></BWFXML>`;

test.each([
  ['another time reference', { bextTimeRef: `${2 ** 32 + 5}` }, ixml(96_000, 1, 5)],
  ['the same time reference', { bextTimeRef: '7' }, ixml(48_000, 0, 7)],
  ['no time reference', {}, ixml(48_000, 0, 7)],
])('updates the time code in the iXML chunk of a file with %s', (_, record, expected) => {
  expect(utf8Text(updateIxml(utf8Bytes(ixml(48_000, 0, 7)), record, 96_000))).toBe(expected);
});
