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

test('an editor is left and entered again at the file that was in front last', async () => {
  const [, b, c] = ['A', 'B', 'C'].map(openFile);
  app.activate(b);
  app.activate(null);
  expect(app.lastActive('audio')).toBe(b);
  await app.closeDocument(b);
  expect(app.lastActive('audio')).toBe(c);
});

test('the last file leaves nothing active behind, and nothing to play', async () => {
  const setGraph = vi.spyOn(app.engine, 'setGraph');
  const actives: unknown[] = [];
  app.on('active', (document) => actives.push(document));
  const file = openFile('A');
  await app.closeDocument(file);
  expect(actives).toEqual([file, null]);
  expect(setGraph.mock.lastCall?.[0].tracks).toEqual([]);
});

test('Close All brings no file to the front on its way', async () => {
  const files = ['A', 'B', 'C'].map(openFile);
  app.activate(files[0]);
  const actives: unknown[] = [];
  app.on('active', (document) => actives.push(document));
  for (const command of documentCommands) app.commands.register(command);
  await app.commands.run('file.closeAll');
  expect([app.documents, actives]).toEqual([[], [null]]);
});

test('a file that was closed twice while it was saved takes no other with it', async () => {
  const [, file] = ['A', 'B', 'C'].map(openFile);
  change(file);
  app.commands.register({ id: 'file.save', label: 'Save', run: () => file.markSaved() ?? true });
  const closings = [app.closeDocument(file), app.closeDocument(file)];
  await answer('Save');
  expect(await Promise.all(closings)).toEqual([true, true]);
  expect(app.documents.map(({ name }) => name)).toEqual(['A', 'C']);
});

test('edits made while a file was being saved are asked about again', async () => {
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

test('a file that is being saved closes when that has ended, and asks only about what is left', async () => {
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

test('a cancelled save keeps the file open, and a recording into it ends first', async () => {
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

test('a new name is the first that no file has', () => {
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
