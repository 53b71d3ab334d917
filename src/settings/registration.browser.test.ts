/*
 * Checks that settings take effect through a real `App`: the tests change `prefs` or open files,
 * then look at the documents, the markers, the engine and the commands. Each test gets a new app
 * with its settings registered, but `markerPrefs` belongs to its module and is shared by all of
 * them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { App } from '../core/app';
import { markerPrefs } from '../core/documents/marker-prefs';
import { Prefs } from '../core/prefs';
import { AudioEngine } from '../engine/engine';
import { registerSettings } from './registration';

let app: App;
beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
  registerSettings(app);
});

const openFile = (sampleRate: number, seconds = 10) =>
  app.addDocument(AudioDocument.blank({ sampleRate, seconds }));

test('open files are synced in time at any sample rate, and never change the active one', () => {
  app.prefs.set('syncFiles', true);
  const [other, file] = [openFile(44100), openFile(48000)];
  file.setSelection(48000, 96000);
  file.setView(0, 240000);
  file.setCursor(48001);
  // Positions are converted by time: sample 48001 at 48 kHz is sample 44100.92 at 44.1 kHz, which
  // is expected as 44101.
  expect([file.cursor, other.cursor]).toEqual([48001, 44101]);
  expect(other.selection).toMatchObject({ start: 44100, end: 88200 });
  // 240000 samples at 48 kHz are 5 seconds, or 220500 samples at 44.1 kHz.
  expect(other.view).toMatchObject({ start: 0, end: 220500 });
  app.prefs.set('syncFiles', false);
  // Moved while syncing is off, so the other file must catch up when it is activated.
  file.setCursor(0);
  app.prefs.set('syncFiles', true);
  app.activate(other);
  expect(other.cursor).toBe(0);
});

test('activating a shorter file does not change the selection of the longer one', () => {
  app.prefs.set('syncFiles', true);
  const [short, long] = [openFile(48000, 5), openFile(48000, 10)];
  // Starts at 6.25 seconds, beyond the end of the 5-second file.
  long.setSelection(300_000, 400_000);
  long.setView(280_000, 420_000);
  app.activate(short);
  short.setCursor(1000);
  app.activate(long);
  // The cursor still follows the short file; only the selection and the view stay.
  expect(long).toMatchObject({ selection: { start: 300_000, end: 400_000 }, cursor: 1000 });
  expect(long.view).toMatchObject({ start: 280_000, end: 420_000 });
});

test('warns once each time that open audio exceeds the memory limit', async () => {
  const notify = vi.spyOn(app, 'notify').mockReturnValue(document.body);
  app.prefs.set('memoryWarnMb', 5);
  const files = [1, 2, 3, 4].map(() => openFile(48000, 10));
  expect(notify).toHaveBeenCalledTimes(1);
  // Closing all but the first file ends the excess, so the next one warns again.
  await Promise.all(files.slice(1).map((file) => app.closeDocument(file, { force: true })));
  openFile(48000, 20);
  expect(notify).toHaveBeenCalledTimes(2);
});

test('applies changed settings to the markers, the engine and the shortcuts', () => {
  const syncGraph = vi.spyOn(app, 'syncGraph');
  const setOutputMap = vi.spyOn(app.engine, 'setOutputMap');
  app.prefs.set('markerName', '  ');
  app.prefs.set('panLaw', 'equalPower');
  app.prefs.set('outputMap', [1, 0]);
  expect(markerPrefs.name).toBe('Marker');
  // Three settings changed, but only `panLaw` belongs to the graph.
  expect(syncGraph).toHaveBeenCalledOnce();
  expect(setOutputMap).toHaveBeenCalledWith([1, 0]);
  app.commands.register({ id: 'a', label: 'A', run() {} });
  app.prefs.set('shortcuts', { a: ['F4'] });
  expect(app.commands.commandFor('F4')).toBe('a');
});
