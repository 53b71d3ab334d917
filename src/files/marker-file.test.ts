import { expect, test } from 'vitest';
import { parseMarkerFile } from './marker-file';

const header =
  'Name\tStart\tDuration\tTime Format\tType\tDescription\tStart Samples\tDuration Samples\tSample Rate';
const exported = [
  header,
  '"Intro, ""one""\nand two"\t"0:00.500"\t"0:00.000"\t"decimal"\t"cue"\t""\t"24001"\t"0"\t"48000"',
  '"B"\t"0:01.000"\t"0:00.500"\t"decimal"\t"CD Track"\t"x"\t"48000"\t"24000"\t"48000"',
].join('\n');

test.each([
  { name: 'a list of this program, at another rate', text: exported, rate: 44100, starts: [22051, 44100] },
  {
    name: 'names and times alone',
    text: 'Verse,0:02,0:01\r\nChorus,0:05.5,',
    rate: 1000,
    starts: [2000, 5500],
  },
  { name: 'semicolons', text: '\uFEFFname;start\nA;1.25\n;;\nB;never', rate: 1000, starts: [1250] },
  { name: 'frames of a picture', text: 'Name,Start\nA,00:00:01:15', rate: 3000, starts: [4500] },
])('$name', ({ text, rate, starts }) => {
  expect(parseMarkerFile(text, rate).map(({ start }) => start)).toEqual(starts);
});

test('names, kinds and lengths arrive', () => {
  const [first, second] = parseMarkerFile(exported, 44100);
  expect(first).toMatchObject({ name: 'Intro, "one"\nand two', type: 'cue', duration: 0 });
  expect(second).toMatchObject({ name: 'B', type: 'cd', duration: 22050, description: 'x' });
});

test.each([
  ['\n , \n', 'The marker file is empty.'],
  ['Name,Type\nA,cue', 'The marker file has no Start column.'],
  ['Name,Start\nA,soon', 'No markers could be read from the file.'],
])('%j: %s', (text, message) => {
  expect(() => parseMarkerFile(text, 48000)).toThrow(message);
});
