import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AudioDocument } from '../audio/audio-document';
import { AudioEngine } from '../engine/engine';
import { App } from './app';
import { documentCommands } from './documents/commands';
import { Prefs } from './prefs';

let app: App;
beforeEach(() => {
  app = new App(new AudioEngine(), new Prefs(null));
});
afterEach(() => document.querySelectorAll('.dialog-backdrop').forEach((dialog) => dialog.remove()));

const openFile = (name: string) => app.addDocument(AudioDocument.blank({ name, seconds: 1 }));

function change(document: AudioDocument): void {
  document.apply('Change', { ...document.state, meta: { title: `${Math.random()}` } });
}

async function answer(label: string): Promise<void> {
  const button = await page
    .getByRole('dialog')
    .getByRole('button', { name: label, exact: true })
    .findElement();
  await userEvent.click(button);
  await expect.poll(() => button.isConnected).toBe(false);
}

test.each([
  [1, 'C'],
  [2, 'B'],
])('closing the active file at place %i activates %s', async (index, next) => {
  const files = ['A', 'B', 'C'].map(openFile);
  app.activate(files[index]);
  await app.closeDocument(files[index]);
  expect(app.active?.name).toBe(next);
});

test('lastActive finds the file that was active last, also after it was closed', async () => {
  const [, b, c] = ['A', 'B', 'C'].map(openFile);
  app.activate(b);
  app.activate(null);
  expect(app.lastActive('audio')).toBe(b);
  await app.closeDocument(b);
  expect(app.lastActive('audio')).toBe(c);
});

test('closing the last file clears the active document and the playback graph', async () => {
  const setGraph = vi.spyOn(app.engine, 'setGraph');
  const actives: unknown[] = [];
  app.on('active', (document) => actives.push(document));
  const file = openFile('A');
  await app.closeDocument(file);
  expect(actives).toEqual([file, null]);
  expect(setGraph.mock.lastCall?.[0].tracks).toEqual([]);
});

test('Close All activates none of the files that it closes', async () => {
  const files = ['A', 'B', 'C'].map(openFile);
  app.activate(files[0]);
  const actives: unknown[] = [];
  app.on('active', (document) => actives.push(document));
  for (const command of documentCommands) app.commands.register(command);
  await app.commands.run('file.closeAll');
  expect([app.documents, actives]).toEqual([[], [null]]);
});

test('closing a file twice during its save closes no other file', async () => {
  const [, file] = ['A', 'B', 'C'].map(openFile);
  change(file);
  app.commands.register({ id: 'file.save', label: 'Save', run: () => file.markSaved() ?? true });
  const closings = [app.closeDocument(file), app.closeDocument(file)];
  await answer('Save');
  expect(await Promise.all(closings)).toEqual([true, true]);
  expect(app.documents.map(({ name }) => name)).toEqual(['A', 'C']);
});

test('closing asks again about edits made during the save', async () => {
  const file = openFile('A');
  change(file);
  const save = () => {
    file.markSaved();
    change(file);
    return true;
  };
  app.commands.register({ id: 'file.save', label: 'Save', run: save });
  const closing = app.closeDocument(file);
  await answer('Save');
  await answer('Cancel');
  expect(await closing).toBe(false);
  expect(app.documents).toEqual([file]);
});

test('closing waits for a save under way, and asks only about later edits', async () => {
  for (const left of [false, true]) {
    const file = openFile('A');
    change(file);
    let finish = () => {};
    file.saving = new Promise((resolve) => {
      finish = () => {
        file.markSaved();
        if (left) change(file);
        resolve(true);
      };
    });
    const closing = app.closeDocument(file);
    await new Promise((resolve) => setTimeout(resolve));
    expect(document.querySelector('.dialog')).toBeNull();
    finish();
    if (left) await answer('Cancel');
    expect(await closing).toBe(!left);
  }
});

test('closing an unchanged file asks about an edit that is still being computed', async () => {
  const file = openFile('A');
  file.addPendingWork(new Promise(() => {}));
  const closing = app.closeDocument(file);
  await answer('Cancel');
  expect([await closing, app.documents]).toEqual([false, [file]]);
});

test('closing ends a recording into the file first, and a cancelled save keeps the file open', async () => {
  const file = openFile('A');
  const steps: string[] = [];
  app.endRecordingInto = async () => {
    steps.push('record');
    change(file);
    return true;
  };
  app.commands.register({ id: 'file.save', label: 'Save', run: () => steps.push('save') && false });
  const closing = app.closeDocument(file);
  await answer('Save');
  expect(await closing).toBe(false);
  expect(steps).toEqual(['record', 'save']);
  expect(app.active).toBe(file);
});

test('uniqueName returns the first free name', () => {
  for (const name of ['Untitled.wav', 'Untitled 2.wav']) openFile(name);
  expect([app.uniqueName('Untitled', '.wav'), app.uniqueName('untitled', '.wav')]).toEqual([
    'Untitled 3.wav',
    'untitled.wav',
  ]);
});

test.each([
  [5, 10],
  [50, 50],
  ['many', 200],
])('a history limit of %s keeps %i steps', (limit, kept) => {
  const file = openFile('A');
  app.prefs.set('historyLimit', limit as number);
  expect(file.history.limit).toBe(kept);
});
