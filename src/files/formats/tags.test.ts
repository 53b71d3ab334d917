import { expect, test } from 'vitest';
import { ByteWriter, joinBytes } from './bytes';
import { readFileTags } from './file-tags';
import { buildId3Tag } from './id3';
import { cleanMetadata } from './metadata';
import { replaceTags } from './replace-tags';
import { readTags } from './tags';
import { hasTools, runTool } from './test-tools';
import { latin1Bytes, utf8Bytes } from './text';
import { buildVorbisComment, readVorbisComment } from './vorbis-comment';
import { buildXmpPacket, readXmp } from './xmp';

const synchsafe = (size: number) => [21, 14, 7, 0].map((shift) => (size >> shift) & 127);

/** Applies unsynchronisation, as in tags with the flag 0x80. */
const escapeSync = (bytes: Uint8Array) =>
  Uint8Array.from([...bytes].flatMap((byte) => (byte === 0xff ? [byte, 0] : [byte])));

type Frame = [id: string, ...body: (string | readonly number[])[]];

/** Builds an ID3 tag as other programs write it. */
function id3(frames: readonly Frame[], version = 3, escaped = false): Uint8Array<ArrayBuffer> {
  const tag = new ByteWriter('big-endian');
  for (const [id, ...pieces] of frames) {
    const plain = Uint8Array.from(
      pieces.flatMap((piece) => [...(typeof piece === 'string' ? latin1Bytes(piece) : piece)]),
    );
    const body = escaped && version === 4 ? escapeSync(plain) : plain;
    tag.name(id);
    if (version === 2) tag.u8(0).u16(body.length);
    if (version === 3) tag.u32(body.length).u16(0);
    if (version === 4) tag.bytes(synchsafe(body.length)).u16(0);
    tag.bytes(body);
  }
  const content = tag.zeros(20).finish();
  const stored = escaped && version < 4 ? escapeSync(content) : content;
  const header = [version, 0, escaped ? 0x80 : 0, ...synchsafe(stored.length)];
  return joinBytes([utf8Bytes('ID3'), Uint8Array.from(header), stored]);
}

const utf16 = (text: string) => [
  0xff,
  0xfe,
  ...Array.from(text, (c) => [c.charCodeAt(0) & 255, c.charCodeAt(0) >> 8]).flat(),
];
const long = 'x'.repeat(200);

test.each<[string, Uint8Array, Record<string, string>]>([
  [
    'version 2.2',
    id3(
      [
        ['TT2', '\0Old'],
        ['COM', '\0engshort\0Text'],
      ],
      2,
    ),
    { title: 'Old', comment: 'Text' },
  ],
  [
    'plain sizes in 2.3',
    id3([
      ['TIT2', `\0${long}`],
      ['TPE1', '\0B'],
    ]),
    { title: long, artist: 'B' },
  ],
  [
    '7-bit sizes in 2.4',
    id3(
      [
        ['TIT2', `\0${long}`],
        ['TPE1', '\x03B'],
      ],
      4,
    ),
    { title: long, artist: 'B' },
  ],
  [
    'plain sizes in 2.4',
    id3([
      ['TIT2', `\0${long}`],
      ['TPE1', '\x03B'],
    ]).fill(4, 3, 4),
    { title: long, artist: 'B' },
  ],
  ['names of 2.2 in 2.3', id3([['TT2\0', '\0Old']]), { title: 'Old' }],
  [
    'the first frame of a field',
    id3([
      ['TYER', '\x002019-05-01'],
      ['TDRC', '\x002020'],
    ]),
    { year: '2019' },
  ],
  ['a described comment in UTF-16', id3([['COMM', '\x01eng', utf16('Ā\0'), utf16('Só')]]), { comment: 'Só' }],
  [
    'a comment after the volumes of a player',
    id3([
      ['COMM', '\0engiTunNORM\0 000003B5'],
      ['COMM', '\0engOn iTunes\0Text'],
    ]),
    { comment: 'Text' },
  ],
  ['a numbered genre', id3([['TCON', '\0(17)']]), { genre: '17' }],
  [
    'an escaped tag',
    id3(
      [
        ['TIT2', [1], utf16('Ÿ')],
        ['TPE1', '\0ÿ'],
      ],
      3,
      true,
    ),
    { title: 'Ÿ', artist: 'ÿ' },
  ],
  [
    'escaped frames',
    id3(
      [
        ['TIT2', [1], utf16('Ÿ')],
        ['TPE1', '\0ÿ'],
      ],
      4,
      true,
    ),
    { title: 'Ÿ', artist: 'ÿ' },
  ],
])('ID3: %s', (_, bytes, expected) => {
  expect(readTags(bytes)).toEqual(expected);
});

test('reads the tag at the end of an MP3 file, for what the other one lacks', async () => {
  const texts = ['Old title', 'B\0rest', 'An album'].map((text) => text.padEnd(30, '\0'));
  const old = latin1Bytes(`TAG${texts.join('')}1999${'\0'.repeat(29)}\x07\xff`);
  const read = (...parts: Uint8Array<ArrayBuffer>[]) => readFileTags(new Blob(parts));
  expect(await read(new Uint8Array(9), old)).toEqual({
    title: 'Old title',
    artist: 'B',
    album: 'An album',
    year: '1999',
    track: '7',
  });
  expect(await read(id3([['TIT2', '\0New']]), old)).toEqual({
    title: 'New',
    artist: 'B',
    album: 'An album',
    year: '1999',
    track: '7',
  });
});

test('deleted fields do not return from the ID3v1 tag of an MP3 file', async () => {
  const frame = new Uint8Array(417);
  frame.set([0xff, 0xfb, 0x90]);
  const file = new Blob([frame, frame, frame, `TAG${'Old title'.padEnd(125, '\0')}`]);
  expect(await readFileTags(file)).toMatchObject({ title: 'Old title' });
  expect(await readFileTags((await replaceTags.mp3(file, {}, []))!)).toEqual({});
});

test('ID3 frames have priority over the XMP packet in the tag', () => {
  const packet = buildXmpPacket({ title: 'XMP', description: 'Deep' })!;
  const tag = id3([
    ['PRIV', 'XMP\0', [...utf8Bytes(packet)]],
    ['TIT2', '\0Frame'],
  ]);
  expect(readTags(tag)).toEqual({ title: 'Frame', description: 'Deep' });
});

test('reads XMP properties as elements and attributes', () => {
  const packet = `<rdf:Description dc:source="Tape &amp; &#x41;" xdc:title="no"
    dc:identifier="7&#x110000;">
    <dc:title><rdf:Alt><rdf:li xml:lang="de">Eins</rdf:li><rdf:li xml:lang="x-default">One</rdf:li></rdf:Alt></dc:title>
    <dc:creator><rdf:Seq><rdf:li>A</rdf:li><rdf:li>B</rdf:li></rdf:Seq></dc:creator>
    <dc:subject><rdf:Bag><rdf:li>a</rdf:li><rdf:li>b</rdf:li></rdf:Bag></dc:subject>
    <dc:date><rdf:Seq><rdf:li>2020-01-02T03:04</rdf:li><rdf:li>2021</rdf:li></rdf:Seq></dc:date>
    <dc:relation/><dc:rights>Free <b>to</b> use</dc:rights></rdf:Description>`;
  expect(readXmp(packet)).toEqual({
    title: 'One',
    artist: 'A; B',
    copyright: 'Free to use',
    keywords: 'a, b',
    source: 'Tape & A',
    xmpDate: '2020-01-02',
    identifier: '7&#x110000;',
  });
});

test('splits lists into items, and escapes markup', () => {
  const packet = buildXmpPacket({ keywords: 'one, two; three', artist: 'A, B; C', source: '<b> & "c"' })!;
  expect(packet).toContain('<rdf:li>one</rdf:li><rdf:li>two</rdf:li><rdf:li>three</rdf:li>');
  expect(packet).toContain('<rdf:li>A, B</rdf:li><rdf:li>C</rdf:li>');
  expect(readXmp(packet)).toEqual({ keywords: 'one, two, three', artist: 'A, B; C', source: '<b> & "c"' });
});

test('reads damaged packets in linear time', () => {
  const start = performance.now();
  for (const piece of ['<dc:title ', '<dc:title>', '<dc:title />', '<rdf:li>', ' dc:title="', '&#']) {
    readXmp(`<dc:title>${piece.repeat(200000)}/></dc:title>`);
  }
  expect(performance.now() - start).toBeLessThan(5000);
});

test('reads Vorbis comments case-insensitively, the first of each name, up to the damage', () => {
  const comment = (...entries: string[]) => {
    const body = new ByteWriter('little-endian').u32(0).u32(99);
    for (const entry of entries) body.u32(utf8Bytes(entry).length).bytes(utf8Bytes(entry));
    return body.finish();
  };
  const bytes = comment(
    'title=Ä=B',
    'TITLE=later',
    'noise',
    'Year=2020-05-05',
    'description=Text',
    'ARTIST=cut',
  );
  const expected = { title: 'Ä=B', year: '2020', comment: 'Text' };
  expect(readVorbisComment(bytes.subarray(0, -1))).toEqual(expected);
  expect(readVorbisComment(buildVorbisComment(expected))).toEqual(expected);
});

test('records contain known non-empty fields in order', () => {
  const record = { bpm: 120, artist: '  ', title: ' A ', constructor: 'x', comment: 'one\r\ntwo' };
  expect(Object.entries(cleanMetadata(record))).toEqual([
    ['title', 'A'],
    ['comment', 'one\ntwo'],
    ['bpm', '120'],
  ]);
  expect(cleanMetadata(null)).toEqual({});
});

test.runIf(hasTools('ffmpeg'))('other programs preserve the tags', { timeout: 60000 }, () => {
  const meta = {
    title: 'Ω title',
    artist: 'Björk',
    comment: 'Line',
    year: '1999',
    track: '3',
    albumArtist: 'X',
  };
  const silence = ['-f', 'lavfi', '-i', 'anullsrc', '-t', '0.1'];
  const plain = runTool('ffmpeg', [...silence, '-bitexact', '-map_metadata', '-1', '-f', 'mp3', 'OUT']);
  const tagged = joinBytes([buildId3Tag(meta, 256)!, plain]);
  const copy = (format: string, ...args: string[]) =>
    runTool('ffmpeg', ['-i', 'IN', ...args, '-f', format, 'OUT'], tagged);
  expect(readTags(tagged)).toEqual(meta);
  expect(readTags(copy('mp3', '-id3v2_version', '4', '-c', 'copy'))).toMatchObject({
    title: meta.title,
    track: '3',
  });
  expect(readTags(copy('flac'))).toMatchObject({
    title: meta.title,
    artist: meta.artist,
    year: '1999',
    track: '3',
  });
  expect(readTags(copy('ipod'))).toMatchObject({ title: meta.title, artist: meta.artist, year: '1999' });
});
