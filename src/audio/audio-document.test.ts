import { afterEach, expect, test } from 'vitest';
import { markerPrefs } from '../core/documents/marker-prefs';
import { createMarker, sortMarkers } from '../core/documents/markers';
import { AudioDocument } from './audio-document';
import { convertChannelCount } from './channels';
import { deleteRange, insertSilence } from './edits';

const createDocument = (seconds = 10, channels = 2) =>
  AudioDocument.blank({ seconds, channels, sampleRate: 1000 });
const recordChanges = (document: AudioDocument) => {
  const kinds: string[] = [];
  document.on('change', ({ kind }) => kinds.push(kind));
  return kinds;
};

afterEach(() => {
  markerPrefs.undo = true;
});

test('an edit is one undo step with its selection and cursor, and undo restores the saved state', () => {
  const document = createDocument();
  const kinds = recordChanges(document);
  expect(document.apply('Nothing', document.state)).toBe(false);
  const longer = insertSilence(document.state, 0, 5000);
  expect(document.apply('Insert Silence', longer, { selection: { start: 0, end: 5000 }, cursor: 3 })).toBe(
    true,
  );
  expect(kinds).toEqual(['history', 'edit']);
  expect([document.length, document.editRange(), document.cursor, document.dirty]).toEqual([
    15000,
    [0, 5000],
    3,
    true,
  ]);
  document.history.undo();
  expect([document.length, document.dirty]).toEqual([10000, false]);
});

test('undo and redo only restore the selection and the cursor if the step changed them', () => {
  const document = createDocument();
  document.setSelection(1000, 7000);
  document.setCursor(1000);
  document.apply('Delete', deleteRange(document.state, 1000, 7000), {
    selection: { start: 1000, end: 1000 },
  });
  document.apply('Edit Metadata', { ...document.state, meta: { artist: 'Meyer' } });
  document.setSelection(3000, 3500);
  document.setCursor(3200);
  document.history.undo();
  expect([document.editRange(), document.cursor]).toEqual([[3000, 3500], 3200]);
  document.history.undo();
  expect([document.editRange(), document.cursor]).toEqual([[1000, 7000], 1000]);
  document.history.redo();
  expect([document.selection.start, document.selection.end, document.cursor]).toEqual([1000, 1000, 1000]);
});

test('undo restores the selection of an edit that keeps the length of the file', () => {
  const document = createDocument();
  document.setSelection(1000, 2000);
  document.apply('Paste', { ...document.state }, { selection: { start: 1000, end: 3000 } });
  document.setSelection(0, 10);
  document.history.undo();
  expect(document.editRange()).toEqual([1000, 2000]);
});

test('the view keeps its time when a sample rate conversion is undone', () => {
  const document = createDocument();
  document.setView(8000, 9000);
  document.apply('Convert', { ...createDocument(5).state, sampleRate: 500 });
  document.setView(4000, 4500);
  document.history.undo();
  expect(document.view).toMatchObject({ start: 8000, end: 9000 });
  document.history.redo();
  expect(document.view).toMatchObject({ start: 4000, end: 4500 });
});

test('an edit that shortens the file clamps selection, cursor and view', () => {
  const document = createDocument();
  document.setSelection(9900, 2000);
  document.setCursor(9000);
  document.setView(8000, 10000);
  document.apply('Delete', deleteRange(document.state, 1000, 7000));
  expect(document.selection).toMatchObject({ start: 2000, end: 4000 });
  expect([document.cursor, document.view]).toEqual([4000, { start: 2000, end: 4000, amp: 1 }]);
});

test('the view shows at least 16 frames and at most the file or one second', () => {
  const document = createDocument();
  document.setView(10, 12);
  expect(document.view).toMatchObject({ start: 10, end: 26 });
  const short = createDocument(0.1);
  short.setView(-50, 1e6);
  expect(short.view).toMatchObject({ start: 0, end: 1000 });
  short.setAmp(2000);
  expect(short.view.amp).toBe(1000);
  short.setAmp(0);
  expect(short.view.amp).toBe(0.05);
});

test('at least one channel stays on, also after a conversion to mono', async () => {
  const document = createDocument();
  document.setChannelEnabled(0, false);
  document.setChannelEnabled(1, false);
  expect(document.channelMask).toEqual([false, true]);
  document.setChannelEnabled(0, true);
  document.apply('Convert', await convertChannelCount(document.state, 1));
  document.history.undo();
  document.setChannelEnabled(0, false);
  document.history.redo();
  expect([document.selection.channels, document.channelMask]).toEqual([[true], null]);
});

test('undo and redo do not switch channels on or off', async () => {
  const document = createDocument();
  document.apply('Delete', deleteRange(document.state, 0, 1000));
  document.setChannelEnabled(1, false);
  document.history.undo();
  expect(document.channelMask).toEqual([true, false]);
  document.history.redo();
  expect(document.channelMask).toEqual([true, false]);
  document.apply('Convert', await convertChannelCount(document.state, 1));
  document.history.undo();
  expect(document.channelMask).toEqual([true, false]);
});

test('the bit depth follows conversions, and undo', () => {
  const document = createDocument();
  document.info.bitDepth = 24;
  document.apply('Convert', { ...document.state, bitDepth: 16 });
  const depths = [document.info.bitDepth];
  document.history.undo();
  depths.push(document.info.bitDepth);
  document.history.redo();
  expect([...depths, document.info.bitDepth]).toEqual([16, 24, 16]);
});

test('with marker undo off, a marker edit adds no undo step and keeps the markers of each step', () => {
  markerPrefs.undo = false;
  const document = createDocument();
  const marker = createMarker({ start: 8000 });
  const add = (added: ReturnType<typeof createMarker>) =>
    document.apply('Add', { ...document.state, markers: sortMarkers([...document.state.markers, added]) });
  add(marker);
  document.apply('Delete', deleteRange(document.state, 0, 5000));
  add(createMarker({ start: 100 }));
  expect(document.history.entries).toHaveLength(2);
  expect(document.state.markers.map(({ start }) => start)).toEqual([100, 3000]);
  document.history.undo();
  expect(document.state.markers.map(({ start }) => start)).toEqual([100, 8000]);
  expect(document.dirty).toBe(true);
});
