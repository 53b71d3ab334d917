/*
 * Runs knobs, sliders, meters, tabs and disclosures in a real browser, since drags, touch
 * scrolling and focus depend on its own event handling. Each test puts its controls into the page
 * or reads their elements directly, acts on them by pointer, key or method call, and compares the
 * callbacks with the state shown. Most replace the content of the body, so no control of an
 * earlier test is left in their way.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../styles/base.css';
import { Prefs } from '../../prefs';
import { buildElement } from '../element';
import { drag, press, touch } from '../test-pointer';
import { revertCancelledSliders } from './cancelled-sliders';
import { createDisclosure } from './disclosure';
import { createKnob } from './knob';
import { createLevelMeter, createMeterStrip } from './level-meter';
import { createTabs } from './tabs';

test('dragging a knob up or right increases its value, over the whole range in 150 pixels', async () => {
  const onInput = vi.fn();
  const onChange = vi.fn();
  const knob = createKnob({ value: 0.5, label: 'Pan', size: 40, onInput, onChange });
  document.body.replaceChildren(knob);
  // Ten pixels to the left and ten up cancel out, so no input is reported.
  await drag(knob, [20, 20], [10, 10]);
  expect(onInput).not.toHaveBeenCalled();
  // 15 of 150 pixels are a tenth of the range, from 0.5 to 0.6.
  await drag(knob, [20, 20], [20, 5]);
  expect(onChange).toHaveBeenLastCalledWith(0.6);
  // Without Shift, 75 pixels would add 0.5 and end at the maximum. With it, they add 0.1.
  await drag(knob, [20, 20], [95, 20], { shift: true });
  expect(onChange).toHaveBeenLastCalledWith(0.7);

  knob.focus();
  await userEvent.keyboard('{ArrowDown}{Home}{Delete}');
  expect(onChange.mock.calls.slice(-3)).toEqual([[0.69], [0], [0.5]]);
  expect(knob.title).toBe('Pan: 0.5');
});

test('scrolling by touch from a slider on keeps its value', async () => {
  revertCancelledSliders();
  const onInput = vi.fn();
  const slider = buildElement('input', { type: 'range', value: '80', oninput: () => onInput(slider.value) });
  const body = buildElement('div', { style: { height: '200px', width: '200px', overflow: 'auto' } });
  body.append(buildElement('div', { style: { height: '150px' } }), slider);
  // The content must be taller than the 200 pixels of the body, or the touch could not turn into
  // scrolling.
  body.append(buildElement('div', { style: { height: '600px' } }));
  document.body.replaceChildren(body);
  await touch(slider, 'touchStart', [20, 10]);
  for (const y of [-5, -30, -60, -90]) await touch(slider, 'touchMove', [20, y]);
  await touch(slider, 'touchEnd');
  await expect.poll(() => body.scrollTop).toBeGreaterThan(20);
  // The thumb may jump to the finger before the browser detects scrolling. The last input event
  // must then be the one that restores 80.
  expect(onInput).toHaveBeenLastCalledWith('80');
});

test('Escape reverts the drag of a slider or a knob, and does nothing else', async () => {
  revertCancelledSliders();
  const escaped = vi.fn();
  // For the slider, Escape is caught on the window in the capture phase, before it gets to this
  // listener on the document.
  document.addEventListener('keydown', escaped);
  const slider = buildElement('input', { type: 'range', value: '20', style: { width: '200px' } });
  const knob = createKnob({ value: 0.5, size: 40 });
  document.body.replaceChildren(slider, knob);
  for (const [control, read] of [
    [slider, () => Number(slider.value)],
    [knob, () => knob.getValue()],
  ] as const) {
    const before = read();
    const release = await press(control, [20, 8], [40, 8], [60, 8]);
    expect(read()).not.toBe(before);
    await userEvent.keyboard('{Escape}');
    expect(read()).toBe(before);
    // The release comes after the revert, and must not set the dragged value again.
    await release();
    expect(read()).toBe(before);
  }
  expect(escaped).not.toHaveBeenCalled();
  // A press of another button is not tracked as a drag, so this Escape gets through to the
  // document.
  slider.dispatchEvent(new PointerEvent('pointerdown', { button: 2, bubbles: true }));
  await userEvent.keyboard('{Escape}');
  expect(escaped).toHaveBeenCalledOnce();
  document.removeEventListener('keydown', escaped);
});

test('a gain reduction has an instant attack and a release in slow steps', () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0);
  const { el, set } = createLevelMeter({ kind: 'gr', label: 'Reduction' });
  const shown = [-6, -2, -2, -2].map((value, index) => {
    // The readings are 200 ms apart. The text holds -6.0 at 200 ms, moves to -4.4 at 400 ms and
    // stays there at 600 ms, although the input is -2 from the second reading on.
    clock.mockReturnValue(index * 200);
    set(value);
    return el.querySelector('.value')!.textContent;
  });
  expect(shown).toEqual(['-6.0', '-6.0', '-4.4', '-4.4']);
  clock.mockRestore();
});

test('a strip updates each meter by its index, and ignores missing values', () => {
  const strip = createMeterStrip([
    { index: 1, label: 'In' },
    { index: 3, label: 'Open', kind: 'gate' },
  ]);
  document.body.replaceChildren(strip.el);
  // No meter has index 0, and the three values contain none for index 3, so the gate still reads
  // 1.
  strip.feed([0, -12.34, 0]);
  const meters = page.getByRole('meter').elements();
  expect(meters.map((meter) => meter.ariaValueNow)).toEqual(['-12.3', '1']);
  strip.clear();
  expect(meters[0].textContent).toBe('In-inf');
});

test('tabs clamp the initial page, and wrap around', async () => {
  const pages = ['Levels', 'Curve', 'Output'].map((label) => ({ label, content: new Text(`${label} page`) }));
  const onSelect = vi.fn();
  // The last index is 2, so 5 selects the Output page.
  const tabs = createTabs(pages, { selected: 5, onSelect });
  document.body.replaceChildren(tabs);
  await expect.element(page.getByRole('tabpanel')).toHaveTextContent('Output page');
  tabs.select(2, true);
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(page.getByRole('tab', { name: 'Levels' })).toHaveFocus();
  await expect.element(page.getByRole('tabpanel', { name: 'Levels' })).toBeVisible();
  // The initial page and the repeated selection of page 2 are reported too, before the arrow key
  // wraps around to 0.
  expect(onSelect.mock.calls).toEqual([[2], [2], [0]]);
});

test('a disclosure restores its stored state', async () => {
  const prefs = new Prefs(null);
  const options = { prefs, key: 'test' };
  document.body.replaceChildren(createDisclosure('Advanced', new Text('Seldom'), options));
  await page.getByText('Advanced').click();
  // Browsers send the toggle event of a details element asynchronously, so the stored value is
  // polled.
  await expect.poll(() => prefs.get('fxDisclosure.test')).toBe(true);
  expect(createDisclosure('Advanced', new Text('Seldom'), options).open).toBe(true);
});
