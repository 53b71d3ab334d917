import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { drag } from '../../core/ui/test-pointer';
import { registerFiles } from '../../files/registration';
import { createClip } from '../../session/records';
import { activeVideoSource, updateVideoClip } from '../../session/video';
import { insertFiles } from '../../session-work/media/insert';
import { nextFrames } from '../../waveform/view/test-view';
import { addConstantSource, showSession } from '../test-session';
import { openVideo } from './open-video';
import { registerVideo } from './registration';
import { recordVideo, testFrameRate } from './test-video';

const rate = 48_000;
const files = new Map<string, File>();

/** A cached test video of six seconds that gets brighter each second. */
async function video(soundSeconds: number): Promise<File> {
  const name = `Scene ${soundSeconds}.webm`;
  if (!files.has(name)) files.set(name, await recordVideo(name, 6, soundSeconds));
  return files.get(name)!;
}

/** Opens a session at 500 frames per pixel, with a video that starts after a second. */
async function open(soundSeconds = 5.6) {
  const { app, session, view } = await showSession();
  registerFiles(app);
  registerVideo(app);
  app.prefs.set('snapping', false);
  session.setView(0, view.width * 500);
  const insert = async (sound: number) => insertFiles(app, session, [await video(sound)], { at: rate });
  await insert(soundSeconds);
  await nextFrames(3);
  const clip = () => session.viewState.video;
  const lane = view.el.querySelector<HTMLElement>('.video-pictures')!;
  return { app, session, view, insert, clip, lane };
}

beforeEach(() => void page.viewport(1100, 700));

test('inserts a video beside its audio, with its own duration unless they differ by a second', async () => {
  const { session, insert, clip, lane } = await open();
  expect(clip()).toMatchObject({ name: 'Scene 5.6', start: rate, length: 6 * rate });
  expect(session.history.undoLabel).toBe('Insert File');
  const shown = clip();
  await insert(5.6);
  expect(clip()).toBe(shown);

  const replaced = insert(4);
  await page.getByRole('button', { name: 'Replace' }).click();
  await replaced;
  expect(clip()).toMatchObject({ name: 'Scene 4', length: session.state.clips.at(-1)!.length });

  for (let step = 0; step < 3; step++) session.history.undo();
  await expect.poll(() => lane.offsetHeight).toBe(0);
});

test('inserts only the audio of an unsupported video, and reports that', async () => {
  const { app, session, clip } = await open();
  const shown = clip();
  const bytes = new Uint8Array(await (await video(4)).arrayBuffer());
  const codec = new TextEncoder().encode('V_VP8');
  bytes[bytes.findIndex((_, i) => codec.every((byte, k) => byte === bytes[i + k])) + 4] = 0x30;
  await insertFiles(app, session, [new File([bytes], 'Old.webm')], { at: 0 });
  await expect.element(page.getByText('Only the sound of "Old.webm" was inserted')).toBeVisible();
  expect([session.state.clips.length, clip()]).toEqual([2, shown]);
});

test('shows thumbnails of the right times, and moves, trims and removes the clip', async () => {
  const { session, clip, lane } = await open();
  const context = lane.querySelector('canvas')!.getContext('2d')!;
  const brightnessAt = (seconds: number) => context.getImageData((seconds * rate) / 500, 32, 1, 1).data[0];
  await expect.poll(() => Math.abs(brightnessAt(6.4) - 5 * 25.5)).toBeLessThan(6);
  expect(brightnessAt(2.4)).toBeLessThan(2 * 25.5);

  const end = (7 * rate) / 500;
  await drag(lane, [200, 30], [202, 30]);
  expect(session.history.undoLabel).toBe('Insert File');
  await drag(lane, [200, 30], [210, 30], [250, 30]);
  expect(clip()).toMatchObject({ start: rate + 25_000, offset: 0 });
  await drag(lane, [end + 48, 30], [end, 30], [end - 50, 30]);
  expect(clip()!.length).toBe(6 * rate - 49_000);
  await userEvent.keyboard('{ArrowRight}');
  expect(clip()!.start).toBe(rate + 25_000 + rate / testFrameRate);
  await userEvent.keyboard('{Delete}');
  expect(clip()).toBeUndefined();
  expect(session.history.entries.slice(-4).map(({ label }) => label)).toEqual([
    'Move Video Clip',
    'Trim Video Clip',
    'Nudge Video Clip',
    'Remove Video',
  ]);
});

test('plays the video in sync, holds its last frame, and releases it with the session', async () => {
  const { app, session } = await open();
  const panel = await app.panels.get('video')!.create(app);
  panel.el.style.cssText = 'position: fixed; inset: 400px auto auto 0; width: 400px; height: 250px';
  document.body.append(panel.el);
  panel.show!();
  const element = panel.el.querySelector('video')!;
  const events: string[] = [];
  for (const name of ['seeking', 'play']) element.addEventListener(name, () => events.push(name));

  session.setCursor(3 * rate);
  await expect.poll(() => element.currentTime).toBeCloseTo(2 + 0.5 / testFrameRate, 2);
  events.length = 0;
  await app.play();
  const drift = () => Math.abs(element.currentTime - (app.playhead / rate - 1));
  await expect.poll(() => app.playhead).toBeGreaterThan(4.5 * rate);
  await expect.poll(drift).toBeLessThan(1 / 25);
  expect([events.filter((name) => name === 'seeking').length <= 1, element.muted]).toEqual([true, true]);

  // The clip and the audio continue after the end of the media.
  const [sound] = session.state.clips;
  const later = createClip({
    ...sound,
    id: 'later',
    sourceId: addConstantSource(session),
    start: 8 * rate,
    length: rate,
  });
  const longer = updateVideoClip(session.state, { length: 20 * rate });
  session.apply('Go on', { ...longer, clips: [sound, later] });
  events.length = 0;
  await expect.poll(() => app.playhead).toBeGreaterThan(8 * rate);
  expect(element.currentTime).toBeCloseTo(6, 1);
  expect(events.length).toBeLessThan(3);
  app.stop();

  const { url } = openVideo(session, activeVideoSource(session)!)!;
  await expect(fetch(url)).resolves.toBeDefined();
  await app.closeDocument(session, { force: true });
  await expect(fetch(url)).rejects.toThrow();
  expect(element.getAttribute('src')).toBeNull();
  panel.el.remove();
});
