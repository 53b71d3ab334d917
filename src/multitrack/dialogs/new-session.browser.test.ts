import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { SessionDocument } from '../../session/document';
import { showSession } from '../test-session';

async function createFrom(
  app: Awaited<ReturnType<typeof showSession>>['app'],
  template: string,
  mix = 'Stereo',
) {
  const creating = app.commands.run('file.newSession');
  await expect.element(page.getByLabelText('Sample Rate:')).toHaveDisplayValue('48000 Hz');
  await page.getByLabelText('Template:').selectOptions(template);
  await page.getByLabelText('Mix:').selectOptions(mix);
  await page.getByRole('button', { name: 'OK' }).click();
  await creating;
  return app.active as SessionDocument;
}

test('creates sessions from templates, and templates from sessions', async () => {
  const { app } = await showSession();
  app.prefs.set('defaultRate', 8000);
  const session = await createFrom(app, 'Podcast', 'Mono');
  const { tracks, master } = session.state;
  expect(tracks.map(({ name, channels }) => [name, channels])).toEqual([
    ['Host', 1],
    ['Guest', 1],
    ['Music', 2],
    ['Sound Effects', 2],
    ['Voices', 2],
  ]);
  expect([tracks[0].output, tracks[2].output, master.channels]).toEqual([tracks[4].id, 'master', 1]);

  session.changeTrack('Rename', tracks[4].id, { name: 'People', volume: -3 });
  session.changeTrack('Mix', master.id, { volume: -2 });
  for (const name of ['Mine', 'mine']) {
    const saving = app.commands.run('file.exportTemplate');
    await page.getByLabelText('Template name:').fill(name);
    await page.getByRole('button', { name: 'Save' }).click();
    await saving;
  }
  const again = await createFrom(app, 'mine');
  expect(again.state.tracks.map(({ output }) => output).slice(0, 3)).toEqual([
    again.state.tracks[4].id,
    again.state.tracks[4].id,
    'master',
  ]);
  expect([again.state.tracks[4].volume, again.state.master.volume, again.state.master.channels]).toEqual([
    -3, -2, 2,
  ]);
  expect(app.prefs.get('sessionTemplates')).toHaveLength(1);
});

test('ignores invalid values in templates', async () => {
  const { app } = await showSession();
  const track = { name: 'Odd', channels: 99, volume: 'loud', color: 'red;x', type: 'master', height: -4 };
  const odd = { id: 'user-x', label: 'Odd', tracks: [track, { ...track, type: 'audio' }], master: null };
  app.prefs.set('sessionTemplates', [odd, { label: 7 }]);
  const { state } = await createFrom(app, 'Odd');
  expect(state.tracks).toHaveLength(1);
  expect(state.tracks[0]).toMatchObject({
    name: 'Odd',
    channels: 2,
    volume: 0,
    color: '#3fb68b',
    height: 28,
  });
});
