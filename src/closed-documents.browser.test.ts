import { expect, test } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { bootRegistrations } from './boot';
import { App } from './core/app';
import { createMarker } from './core/documents/markers';
import { Prefs } from './core/prefs';
import { mountShell } from './core/shell/mount';
import { buildElement } from './core/ui/element';
import { drag } from './core/ui/test-pointer';
import { AudioEngine } from './engine/engine';
import { createSession } from './multitrack/test-session';
import './styles/base.css';
import { createChannel, openAudio } from './waveform/commands/test-app';

const app = new App(new AudioEngine(), new Prefs(null));
for (const register of bootRegistrations) register(app);
const container = buildElement('div#app');
document.body.append(container);
mountShell(app, container);

/** Shows each panel once. Some of them stay visible. */
async function visitPanels(): Promise<void> {
  for (const id of app.panels.keys()) {
    app.dock!.openPanel(id);
    await app.dock!.whenReady(id);
  }
  app.setWorkspace('Default', { reset: true });
}

async function closeAll(): Promise<WeakRef<object>[]> {
  await drag(app.focusTarget()!, [100, 100]);
  const closed = app.documents.map((document) => new WeakRef(document));
  for (const document of app.documents) await app.closeDocument(document, { force: true });
  return closed;
}

async function editFile(): Promise<WeakRef<object>[]> {
  const file = openAudio(app, [createChannel(48_000, () => 0.1)], { markers: [createMarker({ start: 0 })] });
  file.setSelection(0, 24_000);
  const applying = app.commands.run('fx.amplify');
  await page.getByRole('dialog').getByRole('button', { name: 'Apply' }).click();
  await applying;
  await app.commands.run('fx.matchLoudness');
  await visitPanels();
  return closeAll();
}

async function mixSession(): Promise<WeakRef<object>[]> {
  await app.multitrack!.prepare();
  const session = app.addDocument(createSession({}));
  await app.commands.run('mt.mixdownAll');
  app.activate(session);
  session.selectClips([session.state.clips[0].id]);
  await visitPanels();
  return closeAll();
}

test.each([
  ['file', editFile],
  ['session', mixSession],
])('nothing keeps a closed %s in memory', async (_, workAndClose) => {
  const closed = await workAndClose();
  const inMemory = async () => {
    await cdp().send('HeapProfiler.collectGarbage');
    return closed.filter((document) => document.deref()).length;
  };
  await expect.poll(inMemory).toBe(0);
});
