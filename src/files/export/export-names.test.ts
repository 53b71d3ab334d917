import { expect, test } from 'vitest';
import { sanitizeFileName, uniqueFileName, withFormatExtension } from './export-names';

test('replaces only the extensions of audio files', () => {
  const named = (name: string) => withFormatExtension(name, 'wav');
  const names = ['Take.mp3', 'Mix v1.2.wav', 'Mix v1.2', 'Take.wav 2', 'a.wav.wav', '', '.wav'];
  expect(names.map(named)).toEqual([
    ...['Take.wav', 'Mix v1.2.wav', 'Mix v1.2.wav', 'Take.wav 2.wav', 'a.wav.wav'],
    ...['Untitled.wav', 'Untitled.wav'],
  ]);
});

test('converts any text to a valid file name', () => {
  const texts = [
    'a/b:c',
    'Übung'.normalize('NFD'),
    ' ..\\x?',
    'tab\there',
    '  ',
    '. .',
    `${'x'.repeat(199)}🎧`,
    '海'.repeat(90),
    'Aux',
    'aux.wav',
    'Aux 1',
  ];
  expect(texts.map(sanitizeFileName)).toEqual([
    ...['a_b_c', 'Übung', '_x_', 'tab_here', '', '', 'x'.repeat(199), '海'.repeat(80)],
    ...['Aux_', 'aux_.wav', 'Aux 1'],
  ]);
});

test('numbers names that differ only in case', () => {
  const taken = new Set<string>();
  const names = ['Verse.wav', 'verse.wav', 'Verse.wav', 'Verse 1.1.wav', 'Verse 1.1.wav', 'x', 'x'];
  expect(names.map((name) => uniqueFileName(name, taken))).toEqual([
    ...['Verse.wav', 'verse 2.wav', 'Verse 3.wav', 'Verse 1.1.wav', 'Verse 1.1 2.wav', 'x', 'x 2'],
  ]);
});
