import { expect, test } from 'vitest';
import type { MetadataRecord } from '../../audio/state';
import { AiffWriter } from './aiff-writer';
import type { WriterOptions } from './audio-writer';
import { resampleCartTimers } from './broadcast-chunks';
import { ByteWriter, joinBytes } from './bytes';
import { buildChunk } from './chunks';
import { readForeignMetadata } from './file-tags';
import type { ForeignMetadata, ForeignMetadataKind } from './foreign-metadata';
import { buildId3Tag, id3TagSize } from './id3';
import { buildBox, buildFullBox } from './mp4-boxes';
import { Mp4AudioMuxer } from './mp4-muxer';
import { buildMp4Tags } from './mp4-tags';
import { OggOpusMuxer } from './ogg-opus-muxer';
import { dropIsrc, readForeignTags, readTags } from './tags';
import { hasTools, runTool } from './test-tools';
import { latin1Bytes, latin1Text, utf8Bytes, utf8Text } from './text';
import { buildVorbisComment, readForeignComments, readVorbisComment } from './vorbis-comment';
import { readWav } from './wav-reader';
import { WavWriter } from './wav-writer';
import { readXmp } from './xmp';

const part = (
  kind: ForeignMetadataKind,
  id: string,
  text: string,
  validFor?: ForeignMetadata['validFor'],
): ForeignMetadata => {
  return { kind, id, body: utf8Bytes(text), validFor };
};
const readForeign = async (file: Blob) =>
  (await readForeignMetadata(file)).map(({ kind, id, body }) => [kind, id, utf8Text(body)]);

const options: WriterOptions = {
  sampleRate: 8000,
  channels: 1,
  frames: 4,
  bitDepth: 16,
  meta: { title: 'T' },
};

test('every format preserves foreign metadata together with the fields', async () => {
  const foreign = [
    part('wav-chunk', 'iXML', '<BWFXML/>'),
    part('wav-chunk', 'smpl', 'loops'),
    part('umid', '', 'u'.repeat(64)),
    part('cart-timers', '', 't'.repeat(68)),
    part('info', 'ILNG', 'de'),
    part('aiff-chunk', 'INST', 'loops'),
    part('id3v2.4', 'USLT', '\x03eng\0Là là'),
    part('vorbis-comment', '', 'LYRICS=La=la'),
    part('mp4-atom', 'covr', 'picture'),
  ];
  const wav = new WavWriter({ ...options, foreign });
  const markers = [{ start: 1, duration: 0, name: 'A', description: '', type: 'cue' as const }];
  const aiff = new AiffWriter({ ...options, markers, foreign });
  for (const writer of [wav, aiff]) await writer.write([new Float32Array(4)], 4);
  const opus = new OggOpusMuxer({ ...options, foreign });
  const mp4 = new Mp4AudioMuxer({ ...options, foreign });
  opus.add(new Uint8Array(3), 4);
  mp4.add(new Uint8Array(3));
  expect(await readForeign(await wav.finish())).toEqual([
    ['umid', '', 'u'.repeat(64)],
    ['info', 'ILNG', 'de'],
    ['cart-timers', '', 't'.repeat(68)],
    ['wav-chunk', 'iXML', '<BWFXML/>'],
    ['wav-chunk', 'smpl', 'loops'],
  ]);
  expect(await readForeign(await aiff.finish())).toEqual([
    ['id3v2.4', 'USLT', '\x03eng\0Là là'],
    ['aiff-chunk', 'INST', 'loops'],
  ]);
  const packets = new Blob(await opus.finish());
  expect(await readForeign(packets)).toEqual([['vorbis-comment', '', 'LYRICS=La=la']]);
  const movie = new Blob(await mp4.finish());
  expect(await readForeign(movie)).toEqual([['mp4-atom', 'covr', 'picture']]);
  for (const file of [packets, movie]) {
    expect(readTags(new Uint8Array(await file.arrayBuffer()))).toEqual({ title: 'T' });
  }
});

test('reads the own tags of a FLAC file after an ID3 tag', () => {
  const id3 = buildId3Tag({ title: 'Short', album: 'A' }, 0, [part('id3v2.3', 'APIC', 'cover')])!;
  const file = (meta: MetadataRecord) => {
    const comments = buildVorbisComment(meta, '', [part('vorbis-comment', '', 'LABEL=L')]);
    const blocks = Uint8Array.from([6, 0, 0, 1, 9, 0x84, 0, 0, comments.length]);
    return joinBytes([id3, latin1Bytes('fLaC'), blocks, comments]);
  };
  expect(readTags(file({ title: 'Long' }))).toEqual({ title: 'Long', album: 'A' });
  const kinds = readForeignTags(file({})).map(({ kind }) => kind);
  expect(kinds).toEqual(['flac-block', 'vorbis-comment', 'id3v2.3']);
});

test('leaves out a FLAC picture beyond the bytes that are searched for tags', () => {
  const file = Uint8Array.from([...latin1Bytes('fLaC'), 6, 0, 0, 1, 9, 0x86, 0, 0, 3, 9, 9]);
  expect(readForeignTags(file).map(({ body }) => body.length)).toEqual([1]);
});

test('drops the ISRC from parts of a recording in all formats', () => {
  const kept = [part('vorbis-comment', '', 'LYRICS=ISRC'), part('info', 'ISRC', 'The source')];
  const code = part('id3v2.3', 'TSRC', '\0DEA123456789');
  const atom = '\0\0\0\x1cmean\0\0\0\0com.apple.iTunes\0\0\0\x10name\0\0\0\0ISRC\0\0\0\x1cdata';
  const codes = [code, part('vorbis-comment', '', 'isrc=DEA123456789'), part('mp4-atom', '----', atom)];
  const tag = (...parts: ForeignMetadata[]): ForeignMetadata => {
    return { kind: 'wav-chunk', id: 'id3 ', body: buildId3Tag({ title: 'T' }, 0, parts)!, otherTags: {} };
  };
  expect(dropIsrc([...codes, ...kept, tag(code)])).toEqual([...kept, tag()]);
});

test('preserves the channel mask', async () => {
  const write = async (channels: number, foreign: readonly ForeignMetadata[] = []) => {
    const writer = new WavWriter({ ...options, channels, foreign });
    await writer.write(Array(channels).fill(new Float32Array(4)), 4);
    return new Uint8Array(await (await writer.finish()).arrayBuffer());
  };
  const speakers = (file: Uint8Array) => file[40];
  const square = await write(4);
  expect(speakers(square)).toBe(0xf);
  square[40] = 0x33;
  const foreign = await readForeignMetadata(new Blob([square]));
  expect(speakers(await write(4, foreign))).toBe(0x33);
  expect(speakers(await write(6, foreign))).toBe(0x3f);
});

test('only updates the changed properties in the XMP packet of another program', async () => {
  const packet =
    '<rdf:Description dc:source="Tape"><dc:title>T</dc:title><own:rating>5</own:rating></rdf:Description>';
  const save = async (meta: Record<string, string>) => {
    const writer = new WavWriter({ ...options, meta, foreign: [part('xmp', '', packet)] });
    await writer.write([new Float32Array(4)], 4);
    const file = await writer.finish();
    const [[, , written]] = (await readForeign(file)).filter(([kind]) => kind === 'xmp');
    return { written, meta: readWav(new Uint8Array(await file.arrayBuffer())).meta };
  };
  expect((await save({ title: 'T', source: 'Tape', artist: 'A' })).written).toBe(packet);
  const changed = { title: 'New & <old>', source: '"Disk"', description: 'Deep' };
  const { written, meta } = await save(changed);
  expect(written).toContain('<own:rating>5</own:rating>');
  expect(readXmp(written)).toEqual(changed);
  expect(meta).toEqual(changed);
  expect((await save({})).meta).toEqual({});
});

test('updates the ID3 tag of a WAV file, and preserves its other frames', async () => {
  const tag = buildId3Tag({ title: 'Tür', artist: 'A', album: 'Own' }, 0, [
    part('id3v2.3', 'USLT', '\0eng\0La'),
  ])!;
  const save = async (meta: MetadataRecord, foreign: readonly ForeignMetadata[]) => {
    const writer = new WavWriter({ ...options, meta, foreign });
    await writer.write([new Float32Array(4)], 4);
    return readForeignMetadata(await writer.finish());
  };
  const foreign = await save({ title: 'T?r', artist: 'A' }, [
    { ...part('wav-chunk', 'id3 ', ''), body: tag },
  ]);
  const [same] = await save({ title: 'T?r', artist: 'A' }, foreign);
  expect(readTags(same.body)).toEqual({ title: 'Tür', artist: 'A', album: 'Own' });
  const [changed] = await save({ title: 'New' }, foreign);
  expect(readTags(changed.body)).toEqual({ title: 'New', album: 'Own' });
  expect(readForeignTags(changed.body).map(({ id }) => id)).toEqual(['USLT']);
});

test('preserves full dates and additional artists while the field is unchanged', () => {
  const entries = ['DATE=2020-05-04', 'ARTIST=A', 'ARTIST=B', 'ARTIST=C', 'GENRE=G', 'GENRE=H'];
  const body = new ByteWriter('little-endian').u32(0).u32(entries.length);
  for (const entry of entries) body.u32(entry.length).name(entry);
  const comments = body.finish();
  const foreign = readForeignComments(comments);
  const written = (changes: Record<string, string>) => {
    const file = buildVorbisComment({ ...readVorbisComment(comments), ...changes }, '', foreign);
    return entries.filter((entry) => latin1Text(file).includes(entry));
  };
  expect(written({})).toEqual(entries);
  expect(written({ year: '2021', artist: 'New' })).toEqual(['GENRE=G', 'GENRE=H']);
  const id3 = buildId3Tag({ year: '2020' }, 0, foreign)!;
  expect(latin1Text(id3)).toContain('TDAT\0\0\0\x05\0\0\x000405');
  expect(readTags(id3)).toEqual({ year: '2020' });
  const again = readForeignTags(id3);
  expect(buildId3Tag({ year: '2020' }, 0, [...foreign, ...again])).toEqual(id3);
  expect(buildId3Tag({ year: '2021' }, 0, again)).toEqual(buildId3Tag({ year: '2021' }));
});

test('prefers the date with a time if an ID3 tag has two', () => {
  const dates = [part('id3v2.4', 'TDAT', '\x000405'), part('id3v2.4', 'TDRC', '\x002020-05-04T12:30')];
  const foreign = readForeignTags(buildId3Tag({}, 0, dates)!);
  expect(latin1Text(buildVorbisComment({ year: '2020' }, '', foreign))).toContain('DATE=2020-05-04T12:30');
});

test('preserves separate artists unless the text is changed', () => {
  const artists = buildBox(
    '©ART',
    ...['A', 'B'].map((name) => buildBox('data', utf8Bytes(`\0\0\0\x01____${name}`))),
  );
  const title = buildBox('©nam', buildBox('data', utf8Bytes('\0\0\0\x01____T')));
  const items = buildFullBox('meta', 0, buildBox('ilst', artists, title));
  const movie = joinBytes([buildBox('ftyp'), buildBox('moov', buildBox('udta', items))]);
  const frame = new ByteWriter('big-endian').name('TPE1').u32(9).u16(0).name('\x01ÿþA\0\0\0B').u8(0);
  const head = new ByteWriter('big-endian').name('ID3').bytes([4, 0, 0, 0, 0, 0, frame.length]);
  const tag = joinBytes([head.finish(), frame.finish()]);
  const files = [
    { file: tag, build: buildId3Tag, as: (made: Uint8Array) => made, kept: '\x01ÿþA\0\0\0B' },
    {
      file: movie,
      build: (meta: MetadataRecord, _: number, foreign: ForeignMetadata[]) => buildMp4Tags(meta, foreign),
      as: (made: Uint8Array) => joinBytes([buildBox('ftyp'), buildBox('moov', made)]),
      kept: latin1Text(artists),
    },
  ];
  for (const { file, build, as, kept } of files) {
    const foreign = readForeignTags(file);
    const meta = readTags(file);
    expect(meta.artist).toBe('A; B');
    const same = as(build({ ...meta, title: 'New' }, 0, foreign)!);
    expect(readTags(same)).toEqual({ title: 'New', artist: 'A; B' });
    expect(latin1Text(same).split(kept).length).toBe(2);
    const changed = as(build({ artist: 'C' }, 0, foreign)!);
    expect(readTags(changed)).toEqual({ artist: 'C' });
    expect(readForeignTags(changed)).toEqual([]);
  }
});

test('converts frames of ID3v2.2 to later versions', async () => {
  const frames = joinBytes(
    [
      ['PIC', '\0JPG\x03\0bits'],
      ['PIC', '\0image/png\0\x04\0bits'],
      ['ULT', '\0engsung\0La'],
      ['TXX', '\0MOOD\0calm'],
      ['TXX', '\0ENGINEER\0Ann'],
      ['COM', '\0engiTunPGAP\x000'],
      ['TCP', '\x001'],
      ['TLE', '\x001234'],
    ].map(([id, body]) => {
      return new ByteWriter('big-endian').name(id).u8(0).u16(body.length).name(body).finish();
    }),
  );
  const head = new ByteWriter('big-endian').name('ID3').bytes([2, 0, 0, 0, 0, 0, frames.length]).finish();
  const tag = joinBytes([head, frames]);
  expect(readTags(tag)).toEqual({ engineer: 'Ann' });
  expect(await readForeign(new Blob([tag]))).toEqual([
    ['id3v2.3', 'APIC', '\0image/jpeg\0\x03\0bits'],
    ['id3v2.3', 'APIC', '\0image/png\0\x04\0bits'],
    ['id3v2.3', 'USLT', '\0engsung\0La'],
    ['id3v2.3', 'TXXX', '\0MOOD\0calm'],
    ['id3v2.3', 'COMM', '\0engiTunPGAP\x000'],
    ['id3v2.3', 'TCMP', '\x001'],
  ]);
});

test('does not copy damaged chunks', async () => {
  const file = [latin1Bytes('RIFF____WAVE'), buildChunk('iXML', new Uint8Array(9)).subarray(0, 12)];
  expect(await readForeign(new Blob(file))).toEqual([]);
});

test.runIf(hasTools('ffmpeg'))('other programs still read the cover art in a saved MP3 file', async () => {
  const made = runTool('ffmpeg', [
    ...['-f', 'lavfi', '-i', 'anullsrc', '-f', 'lavfi', '-i', 'color=red:size=16x16', '-t', '0.1'],
    ...['-frames:v', '1', '-map', '0', '-map', '1', '-c:v', 'png', '-disposition:v', 'attached_pic'],
    ...['-id3v2_version', '4', '-f', 'mp3', 'OUT'],
  ]);
  const foreign = await readForeignMetadata(new Blob([made]));
  expect(foreign.map(({ id }) => id)).toEqual(['APIC']);
  const tagged = joinBytes([
    buildId3Tag({ title: 'Ω', year: '1999' }, 10, foreign)!,
    made.subarray(id3TagSize(made)),
  ]);
  const report = utf8Text(runTool('ffprobe', ['-v', 'error', '-show_streams', '-show_format', 'IN'], tagged));
  expect(report).toContain('codec_name=png');
  expect(report).toContain('TAG:title=Ω');
});

test('converts cart timers to another sample rate', () => {
  const timers = (...frames: number[]) =>
    frames.reduce((body, frame) => body.name('SEC1').u32(frame), new ByteWriter('little-endian').u32(32768));
  const body = timers(44_100, 0, 88_201).finish();
  expect(resampleCartTimers(body, 44_100, 48_000)).toEqual(timers(48_000, 0, 96_001).finish());
});
