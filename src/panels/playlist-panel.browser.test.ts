import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import { deleteRange } from '../audio/edits';
import type { App } from '../core/app';
import { createMarker } from '../core/documents/markers';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { playlistOf } from './playlist';
import { createAppWithPanels, nextFrame } from './test-panels';

let app: App;
let file: AudioDocument;
let played: (number | null | undefined)[][];

beforeEach(async () => {
  app = await createAppWithPanels('playlist');
  const markers = [
    createMarker({ start: 9_600, duration: 4_800, name: 'Verse' }),
    createMarker({ start: 48_000, duration: 4_800, name: 'Chorus' }),
  ];
  file = openAudio(app, [createChannel(480_000, () => 0)], { markers });
  await nextFrame();
  const { engine } = app;
  const play = engine.play.bind(engine);
  played = [];
  engine.play = (range) => {
    played.push([range?.from, range?.to, range?.loop?.start ?? null]);
    return play(range);
  };
  await userEvent.click(page.getByRole('button', { name: 'Add All Range Markers' }));
});

const loops = (name: string) => page.getByRole('textbox', { name: `Loops for ${name}` });
const playButton = page.getByRole('button', { name: 'Play from Selected Entry' });

test('every entry plays as often as it loops, regardless of Loop Playback', async () => {
  app.prefs.set('loop', true);
  await userEvent.fill(loops('Verse'), '2');
  await userEvent.tab();
  await expect.element(page.getByText('Total Duration:')).toHaveTextContent('0:00.300');
  await userEvent.click(playButton);
  await expect.element(playButton).toBeVisible();
  expect(played).toEqual([
    [9_600, 14_400, null],
    [9_600, 14_400, null],
    [48_000, 52_800, null],
  ]);
});

test('entries that an edit moves during playback play at their new position', async () => {
  const [verse, chorus] = file.state.markers;
  file.apply('Lengthen Marker', {
    ...file.state,
    markers: [
      { ...verse, duration: 96_000 },
      { ...chorus, start: 200_000 },
    ],
  });
  const ends: number[] = [];
  app.engine.on('ended', (frame) => ends.push(frame));
  await userEvent.click(playButton);
  await expect.poll(() => app.engine.position).toBeGreaterThan(9_600);
  file.apply('Delete', deleteRange(file.state, 0, 9_000));
  await expect.element(playButton).toBeVisible();
  expect(ends).toEqual([96_600, 195_800]);
  expect(played.at(-1)).toEqual([191_000, 195_800, null]);
});

test('stopping, or playing something else, ends the playlist', async () => {
  const [verse] = file.state.markers;
  file.apply('Lengthen Marker', { ...file.state, markers: [{ ...verse, duration: 240_000 }] });
  const start = async () => {
    await userEvent.fill(loops('Verse'), '99');
    await userEvent.tab();
    await userEvent.click(playButton);
    await expect.poll(() => app.engine.position).toBeGreaterThan(verse.start);
  };
  await start();
  app.stop();
  await expect.element(playButton).toBeVisible();
  await start();
  await app.play({ from: 0 });
  expect([app.playlistPlayer!.running, app.engine.playing]).toEqual([false, false]);
});

test('switching Loop Playback does not change a playing playlist', async () => {
  await userEvent.click(playButton);
  await expect.poll(() => app.engine.position).toBeGreaterThan(9_600);
  await app.commands.run('transport.loop');
  expect([app.playlistPlayer!.running, app.engine.playing, app.engine.loop]).toEqual([true, true, null]);
  await expect.element(playButton).toBeVisible();
  expect(played.map(([from]) => from)).toEqual([9_600, 48_000]);
});

test('the number of loops is clamped, and a deleted marker plays nothing', async () => {
  await userEvent.fill(loops('Verse'), '150');
  await userEvent.tab();
  await userEvent.fill(loops('Chorus'), '0');
  await userEvent.tab();
  expect(playlistOf(file).map((entry) => entry.loops)).toEqual([99, 1]);
  await expect.element(loops('Chorus')).toHaveValue('1');
  file.apply('Delete Marker', { ...file.state, markers: file.state.markers.slice(1) });
  await expect.element(page.getByRole('row', { name: 'Deleted marker' })).toBeVisible();
  await expect.element(page.getByText('Total Duration:')).toHaveTextContent('0:00.100');
});
