/*
 * Feeds small marker lists to readMarkerFile as blobs and compares the parsed rows. The cases
 * cover how delimiter, headings, time format and text encoding are detected, and which files are
 * rejected. Expected starts and durations are frames at the rate passed in, often 1,000, so that
 * 1.5 seconds reads as 1500.
 */
import { expect, test, vi } from 'vitest';
import { windowsCodePage } from './code-page';
import { readMarkerFile } from './marker-file';

const header =
  'Name\tStart\tDuration\tTime Format\tType\tDescription\tStart Samples\tDuration Samples\tSample Rate';
/**
 * The first row tells sample counts from times: 24001 samples at 48,000 Hz round to 22051 at
 * 44,100 Hz, while its time of 0.5 s would give 22050. Its name has doubled quotes and a line
 * break inside quotes.
 */
const exported = [
  header,
  '"Intro, ""one""\nand two"\t"0:00.500"\t"0:00.000"\t"decimal"\t"cue"\t""\t"24001"\t"0"\t"48000"',
  '"B"\t"0:01.000"\t"0:00.500"\t"decimal"\t"CD Track"\t"x"\t"48000"\t"24000"\t"48000"',
].join('\n');

// Where a delimiter candidate also occurs in names or times, the second cell decides: "A;a,1.25,0"
// split at the semicolon leaves "a,1.25,0", which is no time, so the comma wins. Timecodes fall
// back to 30 frames per second, so 00:00:02;15 is 2.5 s, or 7500 frames at 3,000 Hz. No dropped
// frame numbers are subtracted: 00:01:00;02 is 60 + 2/30 s, or 180,200.
test.each([
  {
    name: 'the format of this program, at another sample rate',
    text: exported,
    rate: 44100,
    starts: [22051, 44100],
  },
  {
    name: 'names and times without headings',
    text: 'Verse,0:02,0:01\r\nChorus,0:05.5,',
    rate: 1000,
    starts: [2000, 5500],
  },
  { name: 'semicolons', text: '\uFEFFname;start\nA;1.25\n;;\nB;never', rate: 1000, starts: [1250] },
  { name: 'decimal commas', text: 'A;1,25;0\r\n"B;\r\nb";2,5;1', rate: 1000, starts: [1250, 2500] },
  { name: 'semicolons in names', text: 'A;a,1.25,0\nB,2.5,1', rate: 1000, starts: [1250, 2500] },
  {
    name: 'drop-frame timecodes between commas',
    text: 'Role,TC in\nAnna,00:00:02;15\nBen,00:01:00;02',
    rate: 3000,
    starts: [7500, 180_200],
  },
  { name: 'timecodes with frames', text: 'Name,Start\nA,00:00:01:15', rate: 3000, starts: [4500] },
])('$name', async ({ text, rate, starts }) => {
  const { markers } = await readMarkerFile(new Blob([text]), rate);
  expect(markers.map(({ start }) => start)).toEqual(starts);
});

test('reads names, types and durations', async () => {
  const [first, second] = (await readMarkerFile(new Blob([exported]), 44100)).markers;
  expect(first).toMatchObject({ name: 'Intro, "one"\nand two', type: 'cue', duration: 0 });
  expect(second).toMatchObject({ name: 'B', type: 'cd', duration: 22050, description: 'x' });
});

test('reads a duration in bars as a duration, not as a position', async () => {
  const list = 'Name\tStart\tDuration\tTime Format\nVerse\t3:1.00\t2:0.00\tbars';
  const { markers } = await readMarkerFile(new Blob([list]), 1000, { tempo: 120 });
  // At 120 beats per minute a beat is 500 frames. Positions count from 1 and lengths from 0, so
  // bar 3 beat 1 and a length of two bars are both 8 beats.
  expect(markers).toMatchObject([{ start: 4000, duration: 4000 }]);
});

test('does not count unknown headings as markers or skipped rows', async () => {
  const { markers, rowsWithoutTime } = await readMarkerFile(new Blob(['Label\tBegin\nA\t1.25']), 1000);
  // The first row has no readable time, so it counts as headings and is left out of the skipped
  // rows.
  expect([markers.map(({ name }) => name), rowsWithoutTime]).toEqual([['A'], 0]);
});

test('decodes Windows-1252, and counts rows without a time', async () => {
  // One byte per letter makes the "ä" invalid as UTF-8, which triggers the fallback to
  // Windows-1252.
  const latin = Uint8Array.from('Name;Start\nRefräng;1,5\nSlut;?', (letter) => letter.charCodeAt(0));
  const { markers, rowsWithoutTime } = await readMarkerFile(new Blob([latin]), 1000);
  expect([markers[0].name, markers[0].start, rowsWithoutTime]).toEqual(['Refräng', 1500, 1]);
});

test('decodes the code page of the system language', async () => {
  // 0x83 cannot start a UTF-8 character, so the text is decoded with the given code page.
  const bytes = Uint8Array.of(0x83, 0x65, 0x83, 0x58, 0x83, 0x67, ...new TextEncoder().encode(',1.5'));
  const options = { codePage: windowsCodePage('ja-JP') };
  const { markers } = await readMarkerFile(new Blob([bytes]), 1000, options);
  expect(markers).toMatchObject([{ name: 'テスト', start: 1500 }]);
  expect(['zh-TW', 'zh-CN', 'de'].map(windowsCodePage)).toEqual(['big5', 'gbk', 'windows-1252']);
});

test('decodes UTF-16 with a byte order mark', async () => {
  // On a little-endian machine the mark is stored as FF FE, the two bytes that readText looks for.
  const text = Uint16Array.from('\uFEFFName\tStart\nЧайка\t1,5', (letter) => letter.charCodeAt(0));
  const { markers } = await readMarkerFile(new Blob([text]), 1000);
  expect(markers).toMatchObject([{ name: 'Чайка', start: 1500 }]);
});

test('rejects a large file of another type without reading all of it', async () => {
  const file = new Blob(['2026-12-30 started; took 5 s\n'.repeat(10_000)]);
  const checkpoint = vi.fn();
  await expect(readMarkerFile(file, 1000, {}, checkpoint)).rejects.toThrow('No markers could be read');
  // The checkpoint runs for each row of the full text, so no call means that the first 65,536 of
  // the 290,000 bytes settled it.
  expect(checkpoint).not.toHaveBeenCalled();
});

// The three lists fail at successive steps: no first row, headings without a start column, and no
// row with a readable time.
test.each([
  ['\n , \n', 'The marker file is empty.'],
  ['Name,Type\nA,cue', 'The marker file has no Start column.'],
  ['Name,Start\nA,soon', 'No markers could be read from the file.'],
])('%j: %s', async (text, message) => {
  await expect(readMarkerFile(new Blob([text]), 48000)).rejects.toThrow(message);
});
