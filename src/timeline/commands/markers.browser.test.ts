import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { App } from '../../core/app';
import { createMarker, type Marker } from '../../core/documents/markers';
import type { FileService } from '../../core/file-service';
import { createChannel, createEditorApp, openAudio, runWithDialog } from '../../waveform/commands/test-app';
import { selectMarkers } from '../marker-selection';

let app: App;
let downloads: { name: string; text: Promise<string> }[];
beforeEach(() => {
  app = createEditorApp();
  downloads = [];
  app.files = {
    async downloadBlob(data, name) {
      downloads.push({ name, text: data.text() });
    },
  } as Partial<FileService> as FileService;
});

const openWith = (...markers: Marker[]) => openAudio(app, [createChannel(1000, () => 0)], { markers });

test('the marker list contains the markers left by a deletion, in order and exact to the sample', async () => {
  const places = [
    [50, 100],
    [90, 30],
    [100, 0],
    [101, 0],
    [120, 60],
    [150, 100],
    [200, 0],
  ];
  const document = openWith(...places.map(([start, duration]) => createMarker({ start, duration })));
  document.setSelection(100, 200);
  await app.commands.run('edit.delete');
  await app.commands.run('file.exportMarkers');
  expect(downloads[0].name).toBe('take Markers.csv');
  const rows = (await downloads[0].text).split('\n').map((row) => row.split('\t'));
  expect(rows[0]).toContain('"Start Samples"');
  expect(rows.slice(1).map((row) => row.slice(6, 8).join('/'))).toEqual([
    '"50"/"50"',
    '"90"/"10"',
    '"100"/"0"',
    '"100"/"50"',
    '"100"/"0"',
  ]);
});

test('names and descriptions keep quotes and line breaks in the marker list', async () => {
  openWith(createMarker({ start: 48, name: 'The "big" one', description: 'a\nb' }));
  await app.commands.run('file.exportMarkers');
  expect((await downloads[0].text).split('\n').slice(1).join('\n')).toBe(
    '"The ""big"" one"\t"0:00.001"\t"0:00.000"\t"decimal"\t"cue"\t"a\nb"\t"48"\t"0"\t"48000"',
  );
});

test('selected markers merge into a range with the name of the first one', async () => {
  const [first, other, range] = [
    createMarker({ start: 100, name: 'Verse', type: 'cart', description: 'gone' }),
    createMarker({ start: 200 }),
    createMarker({ start: 300, duration: 100, name: 'Chorus' }),
  ];
  const document = openWith(first, other, range);
  await app.commands.run('marker.merge', { ids: [range.id, first.id] });
  expect(document.state.markers).toMatchObject([
    { start: 100, duration: 300, name: 'Verse', type: 'cart', description: '' },
    { start: 200 },
  ]);
  selectMarkers(app, [other.id]);
  await app.commands.run('marker.deleteSelected');
  expect([document.history.undoLabel, document.state.markers.length]).toEqual(['Delete Marker', 1]);
});

test('the marker dialog changes name, type and description in one undo step', async () => {
  const marker = createMarker({ start: 100, name: 'Old' });
  const document = openWith(marker);
  const renaming = { id: marker.id };
  await runWithDialog(
    app,
    'marker.rename',
    async () => {
      await page.getByLabelText('Name:').fill('New');
      await page.getByLabelText('Type:').selectOptions('CD Track');
    },
    renaming,
  );
  expect(document.state.markers).toEqual([{ ...marker, name: 'New', type: 'cd' }]);
  expect(document.history.undoLabel).toBe('Rename Marker');
});

test('subclip and cart markers are numbered separately, and Previous and Next stop at all edges', async () => {
  const document = openWith();
  document.setSelection(300, 500);
  await app.commands.run('marker.addSubclip');
  document.setSelection(0, 0);
  document.setCursor(700);
  await app.commands.run('marker.addCart');
  expect(document.state.markers).toMatchObject([
    { start: 300, duration: 200, name: 'Subclip 01', type: 'subclip' },
    { start: 700, duration: 0, name: 'Cart 01', type: 'cart' },
  ]);
  const visited: number[] = [];
  for (const id of ['previous', 'previous', 'previous', 'next', 'next', 'next', 'next']) {
    await app.commands.run(`marker.${id}`);
    visited.push(document.cursor);
  }
  expect(visited).toEqual([500, 300, 0, 300, 500, 700, 1000]);
});
