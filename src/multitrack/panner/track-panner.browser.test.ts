import { expect, test } from 'vitest';
import { nextFrames } from '../../waveform/view/test-view';
import { showSession } from '../test-session';
import { createTrackPannerPanel } from './track-panner-panel';

async function open() {
  const { app, session } = await showSession({});
  const panel = createTrackPannerPanel(app);
  document.body.append(panel.el);
  panel.show!();
  const [{ id }] = session.state.tracks;
  session.selectTrack(id);
  await nextFrames(2);
  const press = (key: string) =>
    panel.el
      .querySelector('.pad:not([hidden] *)')!
      .dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  const outputs = () =>
    [...panel.el.querySelectorAll('output:not([hidden] *)')].map(({ textContent }) => textContent);
  return { app, session, id, panel, press, outputs, track: () => session.state.tracks[0] };
}

test('pans a stereo track by keys, and shows the channel levels of the pan law', async () => {
  const { app, session, id, panel, press, outputs, track } = await open();
  session.controls.set(id, 'pan', 49);
  await nextFrames(2);
  press('ArrowRight');
  expect(track().pan).toBe(50);
  expect(outputs()).toEqual(['-6.0 dB', '0.0 dB']);
  app.prefs.set('panLaw', 'equalPower');
  await nextFrames(2);
  expect(outputs()).toEqual(['-8.3 dB', '-0.7 dB']);
  session.selectTrack(session.state.master.id);
  await nextFrames(2);
  expect(panel.el.querySelector<HTMLElement>('.empty-state')!.hidden).toBe(false);
});

test('rotates a track around the listener of a 5.1 mix', async () => {
  const { session, press, track } = await open();
  const { state } = session;
  session.apply('5.1', { ...state, master: { ...state.master, channels: 6 } });
  session.changeTrack('Turn', track().id, {
    surround: { angle: 175, spread: 60, radius: 100, center: 100, lfe: 0 },
  });
  await nextFrames(2);
  for (let i = 0; i < 3; i++) press('ArrowRight');
  expect(track().surround).toMatchObject({ angle: -170, radius: 100 });
});
