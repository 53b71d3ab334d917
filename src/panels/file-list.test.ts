import { expect, test } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { SessionDocument } from '../session/document';
import { type FileColumnId, filterFileList } from './file-list';

const audio = (name: string, format = 'wav', channels = 2) => {
  const document = AudioDocument.blank({ name, channels });
  document.info.format = format;
  return document;
};
const session = new SessionDocument({ name: 'S' });
const documents = [session, audio('a', 'wav', 1), audio('B', 'aiff'), audio('C', 'wav')];

test.each<[FileColumnId | null, string, string]>([
  [null, 'SaBC', 'SaBC'],
  ['name', 'aBCS', 'SCBa'],
  ['channels', 'aSBC', 'CBSa'],
  ['format', 'BaCS', 'SCaB'],
])('sorted by %s', (col, ascending, descending) => {
  const names = (dir: 1 | -1) =>
    filterFileList(documents, '', col && { col, dir })
      .map(({ name }) => name)
      .join('');
  expect([names(1), names(-1)]).toEqual([ascending, descending]);
});

test('the search matches composed and decomposed accents', () => {
  const files = [audio('Übung.wav'.normalize('NFD')), audio('Übung 2.wav'), audio('Ubung.wav')];
  for (const form of ['NFC', 'NFD'])
    expect(filterFileList(files, ' übung'.normalize(form), null)).toEqual(files.slice(0, 2));
});
