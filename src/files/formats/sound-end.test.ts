import { expect, test } from 'vitest';
import { openTrack } from '../decode/track-packets';
import { Mp4AudioFile } from './mp4-writer';
import { holdsNoSound } from './sound-end';

const silence = new Uint8Array([0x01, 0x18, 0x20, 0x07]);
const emptyBox = new Uint8Array([0, 0, 0, 8, ...new TextEncoder().encode('mdat')]);

test.each([
  { what: 'a file that was saved without any', packets: 0, more: [], expected: true },
  { what: 'a recording with an empty box behind its sound', packets: 9, more: [emptyBox], expected: false },
])('$what: holds no sound is $expected', async ({ packets, more, expected }) => {
  const frames = packets * 1024;
  const file = new Mp4AudioFile({ sampleRate: 48000, channels: 1, frames });
  for (let packet = 0; packet < packets; packet++) file.add(silence);
  const bytes = new Blob([...(await file.finish()), ...more]);
  const track = await openTrack(bytes, { onRead: () => {}, onDamage: () => {}, onBreak: () => {} });
  expect(await holdsNoSound(bytes, track!)).toBe(expected);
});
