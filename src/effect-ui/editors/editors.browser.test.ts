/*
 * Opens effect editors in a real browser page and checks that controls, values and texts stay in
 * step. The tests share one app, and `showEditor` gives a handle whose `values` and `set` reach
 * the settings behind the dialog. Changes go in both directions: through the page with clicks,
 * keys and drags, or through `set` to see how the dialog responds. Texts and attributes are mostly
 * awaited, while values are read directly after the change.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { drag } from '../../core/ui/test-pointer';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { editorStage } from './test-editor';

const app = createEditorApp();
const showEditor = editorStage(app);
/**
 * The exact match keeps names apart that contain each other, such as 'Delay' and 'Delay Time'.
 */
const number = (name: string) => page.getByRole('spinbutton', { name, exact: true });
const slider = (name: string) => page.getByRole('slider', { name, exact: true });
const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * The click comes first, because the keys go to the focused element. Enter completes the entry.
 */
async function type(name: string, text: string): Promise<void> {
  await number(name).click();
  await userEvent.keyboard(`${text}{Enter}`);
}

test('delay times in beats or samples also apply to editors that are opened later', async () => {
  // This preference is not among the units that the delay can use, so the select has to show
  // milliseconds instead.
  app.prefs.set('delayTimeUnits', 'bars');
  const delay = showEditor('analogDelay');
  const units = page.getByRole('combobox', { name: 'Delay Time Units' });
  await expect.element(units).toHaveValue('ms');
  await userEvent.selectOptions(units, 'beats');
  await type('Delay', '1');
  // One beat is 500 ms, which means 120 beats per minute. The 250 ms of the echo below are
  // therefore half a beat.
  expect(delay.values.delay).toBe(500);

  showEditor('echo', { values: { leftDelay: 250 } });
  await expect.element(number('Delay Time').first()).toHaveTextContent('0.500beats');
  await userEvent.selectOptions(units, 'samples');
  await expect.element(number('Delay Time').first()).toHaveTextContent(/^\d+samples$/);
  await expect.element(number('Delay Time').last()).toBeDisabled();
});

test('sets the rate of a flanger in beats', async () => {
  const flanger = showEditor('flanger');
  // With beats of 0.5 s, 6.667 beats last 3.33 s, a rate of 0.3 Hz. Four beats last 2 s, which
  // gives the 0.5 Hz below.
  await expect.element(number('Modulation Rate in beats')).toHaveTextContent('6.667beats');
  await type('Modulation Rate in beats', '4');
  expect(flanger.values.rate).toBe(0.5);
});

test('a smaller range clamps the sliders of a graphic equalizer', async () => {
  const equalizer = showEditor('graphicEq10', { values: { band1: 12, band2: -20, band3: 5 } });
  // The sliders reach half the range to either side. A range of 12 limits 12 and -20 to 6 and -6
  // and leaves 5 alone, and the range of 6 below then cuts that 5 to 3.
  await type('Range', '12');
  expect(equalizer.values).toMatchObject({ band1: 6, band2: -6, band3: 5 });
  await expect.element(slider('63 Hz')).toHaveAttribute('min', '-6');
  await expect.element(slider('63 Hz')).toHaveValue('-6');
  await type('Range', '6');
  await expect.element(slider('125 Hz')).toHaveAttribute('max', '3');
  expect(equalizer.values.band3).toBe(3);
});

test('Normalize shows and enables only relevant controls', async () => {
  showEditor('normalize');
  // Tells whether each field is in the page at all. A field that is shown but disabled still
  // counts as offered.
  const offered = () => [number('Target (%)'), number('Target (dB)')].map((each) => each.query() !== null);
  expect(offered()).toEqual([true, false]);
  await page.getByRole('radio', { name: 'dB' }).click();
  expect(offered()).toEqual([false, true]);
  await page.getByRole('checkbox', { name: 'Normalize To:' }).click();
  await expect.element(number('Target (dB)')).toBeDisabled();
  await expect.element(page.getByRole('checkbox', { name: 'Normalize All Channels Equally' })).toBeDisabled();
  await expect.element(number('DC Bias')).toBeDisabled();
  await page.getByRole('checkbox', { name: 'DC Bias Adjust:' }).click();
  await expect.element(number('DC Bias')).toBeEnabled();
});

test('the tools of a transfer curve apply to the focused point', async () => {
  const curve = () => (dynamics.values.curve as { x: number }[]).map(({ x }) => x);
  const dynamics = showEditor('dynamicsProcessing');
  await button('Add a point').click();
  // The longest segment runs from -100 to -20, so the new point lands in its middle, at -60. It is
  // the second of four, which is why that handle gets the focus next.
  expect(curve()).toEqual([-100, -60, -20, 0]);
  (slider('Point 2 of 4').element() as HTMLElement).focus();
  await button('Remove a point').click();
  expect(curve()).toEqual([-100, -20, 0]);
  // Takes away the last inner point. Only the two ends remain, so the tool must be disabled.
  await button('Remove a point').click();
  await expect.element(button('Remove a point')).toBeDisabled();
  await button('Reset the curve').click();
  expect(curve()).toEqual([-100, -20, 0]);
});

test('bands are linked, and pointer and keys move crossovers', async () => {
  const bands = showEditor('multibandCompressor', { values: { linkBands: true } });
  await type('Low threshold', '-15');
  expect(bands.values).toMatchObject({ band1Threshold: -15, band4Threshold: -15 });
  // Ten small steps, whose rounding errors must not add up in the linked bands.
  (page.getByRole('spinbutton', { name: 'Low attack' }).element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowUp}'.repeat(10));
  expect([1, 2, 3, 4].map((band) => bands.values[`band${band}Attack`])).toEqual([20, 10, 6, 2]);
  await button('Solo High Mid').click();
  expect(bands.values.band3Solo).toBe(true);
  const crossover = slider('Mid crossover');
  await drag(crossover.element(), [6, 6], [-30, 6]);
  expect(bands.values.xover2).toBeLessThan(1900);
  bands.set('xover2', 1000);
  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}');
  // One step with Shift is a third of an octave: 1000 Hz times the cube root of 2 is about 1260
  // Hz.
  expect(bands.values.xover2).toBe(1260);
  await expect.element(crossover).toHaveAttribute('aria-valuetext', '1260 Hz');
});

test('a filter finds the order that a transition needs', async () => {
  const filter = showEditor('scientificFilter', { values: { designBy: 1, order: 2 } });
  const design = page.getByRole('status');
  await expect.element(design).toHaveTextContent(`Order ${filter.values.order} is down 40 dB within 1000 Hz`);
  filter.set('transition', 10);
  // No order on offer falls by 40 dB within 10 Hz, so the steepest one is taken and the status
  // says that it falls short.
  expect(filter.values.order).toBe(8);
  await expect
    .element(design)
    .toHaveTextContent('Even order 8, the steepest, is not down 40 dB within 10 Hz');
  // Without the search the order stays at 8, and the status gives the width that this order
  // achieves.
  filter.set('designBy', 0);
  await expect.element(design).toHaveTextContent(/^Order 8 is down 40 dB within \d+ Hz$/);
  await expect.element(slider('High cutoff')).not.toBeInTheDocument();
});

test('a loudness standard sets its target, and a target selects its standard', () => {
  const meter = showEditor('loudnessMeter');
  const settings = () => [meter.values.standard, meter.values.target, meter.values.peakCeiling];
  meter.set('standard', 4);
  expect(settings()).toEqual([4, -27, -2]);
  meter.set('peakCeiling', -1);
  // A target of -27 with a ceiling of -1 fits no standard, so the selection moves to 5. With a
  // target of -23 the same ceiling fits standard 0.
  expect(settings()).toEqual([5, -27, -1]);
  meter.set('target', -23);
  expect(settings()).toEqual([0, -23, -1]);
  meter.set('standard', 5);
  // Selecting 5 by hand leaves the target and the ceiling as they were.
  expect(settings()).toEqual([5, -23, -1]);
});

test('after playback, the loudness stays and the input meter is reset', async () => {
  // Only the timeouts are faked, so that the wait for the end of playback can be skipped below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const meter = showEditor('loudnessMeter');
  const bar = (name: string) => page.getByRole('meter', { name }).element().getAttribute('aria-valuetext');
  const text = () => document.body.textContent;
  // The expected texts follow from these numbers: -25.5 is 2.5 LU below a target of -23, 65 s
  // reads 1:05, and a peak of 0.5 is 20 * log10(0.5), or -6.0 dB.
  meter.measure(-20, -21, -25.5, 3, 0.5, 0.5, -19, -20, 65, 0.5, 0.25);
  expect(text()).toContain('Integrated loudness is 2.5 LU below the target.');
  expect(text()).toContain('Measured: 1:05');
  expect(bar('Input loudness')).toBe('-6.0 dBTP');
  // No new measurement arrives in this time, which counts as the end of playback.
  vi.advanceTimersByTime(700);
  vi.useRealTimers();
  expect(text()).toContain('Stopped. Start playback to measure again.');
  expect([bar('Input loudness'), bar('Momentary loudness')]).toEqual(['-∞ dBTP', '-20.0 LUFS']);
});

test('measures a selection without playback', async () => {
  // An amplitude of 0.1 peaks at -20 dB. A sine of 1 kHz reads about 3 dB less than its peak in
  // one channel, and the second channel adds those 3 dB again, hence -20 LUFS.
  const sine = createChannel(96_000, (i) => 0.1 * Math.sin((2 * Math.PI * 1000 * i) / 48_000));
  const doc = openAudio(app, [sine, sine]);
  doc.setSelection(0, 48_000);
  showEditor('loudnessMeter', { doc });
  await button('Measure Selection').click();
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent('Selection: -20.0 LUFS integrated, 0.0 LU range, -20.0 dBTP true peak.');
});
