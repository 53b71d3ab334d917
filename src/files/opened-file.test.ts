import { expect, test } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import { ByteWriter } from './formats/bytes';
import type { ForeignMetadata } from './formats/foreign-metadata';
import { flacBlocks } from './formats/tags';
import { utf8Bytes, utf8Text } from './formats/text';
import { buildVorbisComment } from './formats/vorbis-comment';
import { foreignMetadataOf, rememberOpenedFile } from './opened-file';

const comments = [
  'CHAPTER001=00:00:00.500',
  'Chapter001Name=Verse',
  'CUESHEET=INDEX 01 00:00:37',
  'SYNCEDLYRICS=[00:00.50]La',
  'LYRICS=La',
];

function block(type: number, body: Uint8Array, isLast = false) {
  return new ByteWriter('big-endian')
    .u32((((isLast ? 0x80 : 0) | type) << 24) | body.length)
    .bytes(body)
    .finish();
}

const flac = () => {
  const foreign = comments.map((text): ForeignMetadata => {
    return { kind: 'vorbis-comment', id: '', body: utf8Bytes(text) };
  });
  return new Blob([
    'fLaC',
    block(flacBlocks.cueSheet, utf8Bytes('in frames')),
    block(flacBlocks.comments, buildVorbisComment({}, undefined, foreign), true),
  ]);
};

test.each([
  { what: 'as it was', length: 44_100, fileRate: 44_100, kept: [...comments, 'in frames'] },
  { what: 'at another sample rate', length: 44_100, fileRate: 48_000, kept: comments },
  { what: 'that was cut', length: 40_000, fileRate: 44_100, kept: ['LYRICS=La'] },
])('a file $what keeps the chapters whose times are still valid', async ({ length, fileRate, kept }) => {
  const channels = [SampleChannel.silence(44_100)];
  const document = new AudioDocument({ name: 'Song.flac', sampleRate: 44_100, channels });
  await rememberOpenedFile(document, flac());
  const parts = await foreignMetadataOf(document, { ...document.state, length }, fileRate);
  expect(parts.map(({ body }) => utf8Text(body)).sort()).toEqual([...kept].sort());
});

test('a file drops its chapters when a passage is cut and pasted elsewhere, until that is undone', async () => {
  const channel = SampleChannel.silence(44_100);
  const document = new AudioDocument({ name: 'Song.flac', sampleRate: 44_100, channels: [channel] });
  await rememberOpenedFile(document, flac());
  const { state } = document;
  const countParts = async () =>
    (await foreignMetadataOf(document, { ...state, length: channel.length }, 44_100)).length;
  const [passage, rest] = [channel.slice(0, 9000), channel.slice(9000)];
  document.record('Cut', { ...state, channels: [rest] });
  document.record('Paste', { ...state, channels: [rest.concat(passage)] });
  expect(await countParts()).toBe(1);
  document.history.goTo(0);
  expect(await countParts()).toBe(comments.length + 1);
});
