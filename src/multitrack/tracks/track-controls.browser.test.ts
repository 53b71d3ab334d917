import { expect, test } from 'vitest';
import { updateTrack } from '../../session/edits/tracks';
import type { Track } from '../../session/records';
import { showSession } from '../test-session';

const second = 48_000;

async function open(fields: Partial<Track>) {
  const { app, session, view } = await showSession({ length: 60 * second, loop: true });
  app.prefs.set('returnToStart', false);
  const [{ id }] = session.state.tracks;
  session.history.amend(updateTrack(session.state, id, fields));
  const track = () => session.state.tracks[0];
  const steps = () => session.history.entries.slice(1).map(({ label }) => label);
  const playTo = (frame: number) =>
    expect.poll(() => app.engine.position, { interval: 10 }).toBeGreaterThan(frame);
  return { app, session, view, id, track, steps, playTo };
}

test('"write" mode records untouched controls from start to stop', async () => {
  const { app, session, track, steps, playTo } = await open({ mode: 'write', volume: -3, pan: 20 });
  await app.play();
  await playTo(second / 4);
  app.stop();
  const stop = track().automation.volume[1].t;
  expect(track().automation).toEqual({
    volume: [
      { t: 0, v: -3 },
      { t: stop, v: -3 },
    ],
    pan: [
      { t: 0, v: 20 },
      { t: stop, v: 20 },
    ],
  });
  expect(Math.abs(stop - session.cursor)).toBeLessThan(second / 10);
  expect(session.state.master.automation.volume).toEqual([]);
  expect(steps()).toEqual(['Write Automation']);
});

test('a seek keeps the automation of the skipped range', async () => {
  const volume = Array.from({ length: 61 }, (_, s) => ({ t: s * second, v: -s / 10 }));
  const { app, view, track, playTo } = await open({ mode: 'write', automation: { volume, pan: [] } });
  await app.play();
  await playTo(second / 2);
  view.seek(50 * second);
  await playTo(50.3 * second);
  app.stop();
  const untouched = track().automation.volume.filter(({ t }) => t > 2 * second && t < 50 * second - 1);
  expect(untouched).toEqual(volume.slice(3, 50));
});

test.each(['latch', 'read'] as const)(
  'in "%s" mode, a fader that is held after playback stops changes nothing at the start',
  async (mode) => {
    const volume = [{ t: 0, v: 0 }];
    const { app, session, id, track, playTo } = await open({ mode, automation: { volume, pan: [] } });
    const controls = session.controls;
    await app.play();
    await playTo(second / 4);
    controls.set(id, 'volume', -20, 'input');
    app.stop();
    session.setCursor(0);
    const written = track().automation.volume;
    controls.set(id, 'volume', -30, 'input');
    controls.release(id, 'volume');
    expect(track().automation.volume).toBe(written);
    expect(written[0]).toEqual({ t: 0, v: 0 });
    controls.set(id, 'volume', -6);
    expect(track().automation.volume[0]).toEqual({ t: 0, v: -6 });
  },
);

test('in "touch" mode, the existing automation continues after the release', async () => {
  const volume = [{ t: 0, v: -10 }];
  const { app, session, id, track, playTo } = await open({ mode: 'touch', automation: { volume, pan: [] } });
  await app.play();
  await playTo(second / 4);
  session.controls.set(id, 'volume', -20, 'input');
  await playTo(second / 2);
  session.controls.release(id, 'volume');
  expect(session.controls.value(track(), 'volume')).toBe(-10);
  await playTo(second);
  app.stop();
  const written = track().automation.volume;
  expect(written.map(({ v }) => v)).toEqual([-10, -10, -20, -20, -20, -10]);
  expect(written.at(-1)!.t).toBeLessThan(0.9 * second);
});

test('with existing automation, a control changes the point at the playhead', async () => {
  const volume = [48_000, 48_192].map((t) => ({ t, v: 0 }));
  const { session, id, track } = await open({ volume: -1, automation: { volume, pan: [] } });
  session.setCursor(48_096);
  session.controls.set(id, 'volume', -6);
  expect(track()).toMatchObject({ volume: -1, automation: { volume: [{ t: 48_096, v: -6 }] } });
});
