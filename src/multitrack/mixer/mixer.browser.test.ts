import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { drag, press, touch } from '../../core/ui/test-pointer';
import { addTrack, updateTrack } from '../../session/edits/tracks';
import { showSession } from '../test-session';
import { createMixerPanel } from './mixer-panel';
import { createVerticalFader } from './vertical-fader';

test('moves a fader by pointer and keys, and mutes below -60 dB', async () => {
  const onInput = vi.fn();
  const onChange = vi.fn();
  const fader = createVerticalFader({ value: -59.8, label: 'Volume', onInput, onChange });
  Object.assign(fader.style, { width: '26px', height: '200px' });
  fader.style.setProperty('--cap', '18px');
  document.body.append(fader);
  const capTop = () =>
    fader.querySelector('.cap')!.getBoundingClientRect().top - fader.getBoundingClientRect().top;
  const press = (key: string, shiftKey = false) => {
    fader.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey }));
    return fader.getValue();
  };
  expect(press('ArrowDown')).toBe(-96);
  expect(press('ArrowUp')).toBe(-60);
  expect(press('PageUp')).toBe(-57);
  expect(press('ArrowUp', true)).toBe(-56.9);
  expect(press('Home')).toBe(15);
  expect(capTop()).toBeCloseTo(0);
  expect(press('0')).toBe(0);
  onChange.mockClear();
  await drag(fader, [13, 88], [13, 150], [13, 199.5]);
  expect(onInput).toHaveBeenCalled();
  expect(onChange.mock.calls).toEqual([[-96]]);

  press('0');
  const swipe = async (...path: [x: number, y: number][]) => {
    await touch(fader, 'touchStart', path[0]);
    for (const point of path.slice(1)) await touch(fader, 'touchMove', point);
    await touch(fader, 'touchEnd');
    return fader.getValue();
  };
  expect(await swipe([2, 180], [12, 181], [24, 180])).toBe(0);
  // Relative to the start of the swipe, not to the touched position.
  expect(await swipe([13, 150], [13, 160], [13, 169])).toBeCloseTo(-2, 0);
  fader.remove();
});

test('shows a strip per visible track, with its current name, routing and levels', async () => {
  const { app, session } = await showSession({});
  const { el, show, hide } = createMixerPanel(app);
  Object.assign(el.style, { height: '700px' });
  document.body.append(el);
  show!();
  const names = () => [...el.querySelectorAll('.name')].map(({ textContent }) => textContent);
  const [first] = session.state.tracks;
  const bus = addTrack(session.state, { type: 'bus', name: 'Room' });
  session.apply('Add Track', bus.state);
  expect(names()).toEqual([...session.state.tracks, session.state.master].map(({ name }) => name));

  const strip = el.querySelector('.channel-strip')!;
  const outputs = () =>
    [...strip.querySelectorAll('[aria-label="Track output"] option')].map((o) => o.textContent);
  session.apply('Rename', updateTrack(session.state, bus.track.id, { name: 'Hall' }));
  expect(outputs()).toEqual(['Mix', 'Hall']);

  const fader = strip.querySelector('.fader')!;
  fader.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown' }));
  expect(session.state.tracks[0].volume).toBe(first.volume - 3);
  expect(strip.querySelector('.volume')!.textContent).toBe('-3');

  // A held key adds as few undo steps as a drag, and the text follows the knob.
  const pan = strip.querySelector<HTMLElement>('.knob[aria-label="Pan"]')!;
  const steps = session.history.index;
  pan.focus();
  await userEvent.keyboard('{ArrowRight>20/}');
  expect([session.state.tracks[0].pan, session.history.index]).toEqual([20, steps + 2]);
  expect(strip.querySelector('.pan-text')!.textContent).toBe('R20');

  // Escape cancels a drag without an undo step.
  const { index } = session.history;
  Object.assign(el.style, { position: 'fixed', bottom: '0' });
  const release = await press(fader, [13, 40], [13, 90], [13, 120]);
  expect(session.history.index).toBe(index + 1);
  await userEvent.keyboard('{Escape}');
  expect([session.state.tracks[0].volume, session.history.index]).toEqual([first.volume - 3, index]);
  await release();
  expect([session.state.tracks[0].volume, session.history.canRedo]).toEqual([first.volume - 3, false]);

  session.apply('Hide', updateTrack(session.state, first.id, { hidden: true }));
  expect(names()).not.toContain(first.name);
  app.prefs.set('visibilityInMixer', false);
  expect(names()[0]).toBe(first.name);
  hide!();
  el.remove();
});

test('scrolls to a track that is selected elsewhere, but not during a touch', async () => {
  const { app, session } = await showSession({});
  const { el, show } = createMixerPanel(app);
  Object.assign(el.style, { position: 'fixed', inset: '0 auto auto 0', width: '400px', height: '700px' });
  document.body.append(el);
  show!();
  const row = el.querySelector('.tracks')!;
  const [, , third] = row.children;
  const { tracks } = session.state;
  await touch(third, 'touchStart', [12, 320]);
  expect([session.selectedTrack, row.scrollLeft]).toEqual([tracks[2].id, 0]);
  await touch(third, 'touchEnd');
  session.selectTrack(tracks.at(-1)!.id);
  expect(row.scrollLeft).toBe(row.scrollWidth - row.clientWidth);
  el.remove();
});

test('by touch, a vertical drag turns a knob and a horizontal one scrolls the mixer', async () => {
  const { app, session } = await showSession({});
  const { el, show } = createMixerPanel(app);
  Object.assign(el.style, { position: 'fixed', inset: '0 auto auto 0', width: '400px', height: '700px' });
  document.body.append(el);
  show!();
  const knob = el.querySelector('.knob[aria-label="Pan"]')!;
  const swipe = async (...path: [x: number, y: number][]) => {
    await touch(knob, 'touchStart', [11, 11]);
    for (const point of path) await touch(knob, 'touchMove', point);
    await touch(knob, 'touchEnd');
    return session.state.tracks[0].pan;
  };
  const pan = await swipe([11, -9], [11, -29]);
  expect(pan).toBeGreaterThan(20);
  expect(await swipe([-9, 12], [-29, 12], [-49, 13])).toBe(pan);
  el.remove();
});

test('an empty effect slot opens the menu of effects', async () => {
  const { app, session } = await showSession({});
  const { el, show } = createMixerPanel(app);
  document.body.append(el);
  show!();
  el.querySelector<HTMLElement>('.effect-row.free button')!.click();
  await page.getByRole('menuitem', { name: 'Reverb' }).click();
  await page.getByRole('menuitemcheckbox', { name: 'Studio Reverb' }).click();
  expect(session.state.tracks[0].fx[0]?.effect).toBe('studioReverb');
  await page.getByRole('button', { name: 'Done' }).click();
  el.remove();
});

test('muting the master silences the output', async () => {
  const { app, session } = await showSession({});
  session.controls.toggle(session.state.master.id, 'mute');
  let loudest = 0;
  app.engine.on('meters', ({ master }) => (loudest = Math.max(loudest, ...master)));
  await app.play();
  await expect.poll(() => app.engine.position).toBeGreaterThan(session.sampleRate / 4);
  expect(loudest).toBe(0);
  session.controls.toggle(session.state.master.id, 'mute');
  await expect.poll(() => loudest).toBeGreaterThan(0.4);
});
