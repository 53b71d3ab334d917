/*
 * Runs the editors that shape, stretch, shift and place sound in a real browser, and checks the
 * values and texts that result from typing, dragging and clicking. The tests share one app, and
 * showEditor returns a handle through which a test reads values, sets them or feeds in
 * measurements. Many expected numbers follow from the test's own input, such as a document of
 * known length or a tempo range. The impulse test also replaces the file service, so it needs no
 * real files.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import type { FileService } from '../../core/file-service';
import { drag } from '../../core/ui/test-pointer';
import { getLoadedImpulse } from '../../effects/impulses/loaded-impulses';
import { loadedImpulseIndex } from '../../effects/impulses/reverb-impulse';
import { createChannel, createEditorApp, openAudio } from '../../waveform/commands/test-app';
import { editorStage } from './test-editor';

const app = createEditorApp();
const showEditor = editorStage(app);
const button = (name: string) => page.getByRole('button', { name, exact: true });
const number = (name: string) => page.getByRole('spinbutton', { name, exact: true });
/**
 * Reads the whole page, so a text is found wherever the editor puts it.
 */
const text = () => document.body.textContent;

/**
 * The click gives the field the focus that the keyboard input needs, and Enter commits the entry.
 */
async function type(name: string, words: string): Promise<void> {
  await number(name).click();
  await userEvent.keyboard(`${words}{Enter}`);
}

test('editing a built-in distortion converts it to a drawn curve that includes the drive', async () => {
  // The halves of the curve each have a graph with a point of this name: the first match belongs
  // to the positive half, the last to the negative one.
  const firstPoint = () => page.getByRole('slider', { name: 'Point 3 of 12' });
  const linked = showEditor('distortion');
  await drag(firstPoint().first().element(), [6, 6], [6, 30]);
  // While the halves are linked, the drive goes into the drawn curve and drops to 0. If it stayed,
  // it would be applied twice.
  expect(linked.values).toMatchObject({ positive: 7, drive: 0, symmetric: true });
  await drag(firstPoint().last().element(), [6, 6], [6, 30]);
  // Editing the negative half by itself breaks the link.
  expect(linked.values).toMatchObject({ negative: 7, symmetric: false });

  const unlinked = showEditor('distortion', { values: { symmetric: false, negative: 2 } });
  await drag(firstPoint().first().element(), [6, 6], [6, 30]);
  // With separate halves the drive stays at 12, as the negative half still has its own shape 2.
  // The text then has to say that the drive comes before the drawn curve.
  expect(unlinked.values).toMatchObject({ positive: 7, drive: 12 });
  expect(text()).toContain('Drawn curve; the drive adds 12.0 dB before it (thin line)');
  await button('Copy the negative curve to the positive half').click();
  expect(unlinked.values.positive).toBe(2);
});

test('editing a curve keeps points outside of the graph', async () => {
  const slider = (name: string) => page.getByRole('slider', { name }).first().element();
  // Gives the points (-120, -150), (-30, -60), (-12, -12) and (0, 0). With a range of -36 dB the
  // first two lie outside the graph.
  const posCurve = [-120, -30, -12, 0].map((x) => ({ x, y: x < -12 ? x - 30 : x }));
  const distortion = showEditor('distortion', { values: { positive: 7, posCurve, dbRange: -36 } });
  const { posCurve: before } = distortion.values as { posCurve: typeof posCurve };
  await drag(slider('Point 4 of 4'), [3, 6], [3, 30]);
  const { posCurve: after } = distortion.values as { posCurve: typeof posCurve };
  // The moved point is taken from the result itself, so this line tests only that the other three
  // are unchanged. The next one tests the move.
  expect(after).toEqual(before.with(3, after[3]));
  expect(after[3].y).toBeLessThan(-2);

  // The values are 0, 6 and 12 while the graph spans only 2, so the last two points are out of
  // view and must not be pulled into range.
  const envelope = [0, 0.5, 1].map((t) => ({ t, v: 12 * t }));
  const bender = showEditor('pitchBender', { values: { envelope, range: 2 } });
  await drag(slider('Point 1 of 3'), [6, 6], [6, 30]);
  expect((bender.values.envelope as typeof envelope).slice(1)).toEqual(envelope.slice(1));
});

test('stretches to a duration, and restores the algorithm after varispeed', async () => {
  // 80,000 samples at 8000 Hz last 10 s, so a new duration in seconds times 10 is the stretch in
  // percent: 15 s gives 150.
  const doc = openAudio(app, [createChannel(80_000, () => 0)], { sampleRate: 8000 });
  const stretch = showEditor('stretchPitch', { doc, values: { algorithm: 1 } });
  await type('New duration', '0:15');
  expect(stretch.values.stretch).toBe(150);
  await type('New duration', '9.382');
  expect(stretch.values.stretch).toBe(93.82);
  // 200 s would be 2000 percent, so the entry is held at the maximum of 1000.
  await type('New duration', '200');
  expect(stretch.values.stretch).toBe(1000);
  // Twice the length is half the speed, and 12 * log2(100 / 200) is the -12 semitones expected
  // below.
  stretch.set('stretch', 200);
  const lock = page.getByRole('checkbox', { name: 'Lock Stretch and Pitch (Resample)' });
  await lock.click();
  expect(stretch.values.algorithm).toBe(2);
  expect(text()).toContain('The pitch follows the speed: -12.00 semitones');
  await expect.element(number('Pitch Shift')).toBeDisabled();
  // The editor was opened with algorithm 1, so unlocking must return to 1 and not to the fallback
  // of 0.
  await lock.click();
  expect(stretch.values.algorithm).toBe(1);

  showEditor('stretchPitch');
  expect(text()).toContain('No audio selected');
  await expect.element(number('New duration')).toBeDisabled();
});

test.each([
  ['1.5', 7, 2],
  ['4', 24, 0],
  ['0.25', -24, 0],
])('converts a ratio of %s to semitones and cents', async (ratio, semitones, cents) => {
  // A ratio of 1.5 is 12 * log2(1.5) = 7.02 semitones, which splits into 7 semitones and 2 cents.
  // Ratios of 4 and 0.25 are exactly two octaves up and down.
  const shifter = showEditor('pitchShifter');
  await type('Ratio', ratio);
  expect(shifter.values).toMatchObject({ semitones, cents });
});

test('a range in tempo determines the vertical range of the graph', async () => {
  // Going from 90 to 90 + 40 beats per minute is 12 * log2(130 / 90) = 6.37 semitones, which
  // becomes the limit of the graph once the range is given as a tempo.
  const bender = showEditor('pitchBender', { values: { tempo: 90, bpmRange: 40 } });
  const start = page.getByRole('slider', { name: 'Point 1 of 2' });
  await expect.element(start).toHaveAttribute('aria-valuemax', '2');
  await page.getByRole('radio', { name: 'Tempo' }).click();
  expect(text()).toContain('(6.37 semitones)');
  expect(Number(start.element().getAttribute('aria-valuemax'))).toBeCloseTo(6.37, 2);
  // The drag goes far beyond the top edge, so the point has to stop at that limit.
  await drag(start.element(), [6, 6], [6, -400]);
  expect((bender.values.envelope as { v: number }[])[0].v).toBeCloseTo(6.37, 2);
});

test('shows the detected note of a pitch correction', () => {
  const correction = showEditor('automaticPitchCorrection');
  // An input of 445.7 Hz is about 22.3 cents above the 440 Hz of A4, note 69, hence the negative
  // correction.
  correction.measure(-22.25, 445.7, 69);
  expect(text()).toContain('Correction: -22.3 cents, A4 (445.7 Hz in)');
  // A frequency of 0 marks sound without a pitch, and then no note is shown even though one is
  // passed.
  correction.measure(3, 0, 69);
  expect(text()).toContain('Correction: 3.0 cents, unvoiced');
  correction.close();
});

test('impulse files with the same name get different ones, and a missing file is reported', async () => {
  const impulseNames: unknown[] = [];
  // Read at each decoding, so changing it makes the same file name deliver other audio. At 1000
  // Hz, 9600 samples are 9.6 s, of which the first 8 s are kept.
  let length = 9600;
  app.files = {
    pickLocalFiles: async () => [new File([], 'ir.wav')],
    decodeAudioFile: async () => ({ sampleRate: 1000, channels: [new Float32Array(length)] }),
  } as unknown as FileService;
  const reverb = showEditor('convolutionReverb', {
    values: { impulse: loadedImpulseIndex, impulseName: 'old.wav' },
  });
  // The values name a file that has not been loaded, so the editor must say which impulse it uses
  // in the meantime.
  await expect
    .element(page.getByRole('status'))
    .toHaveTextContent('old.wav is not on this device; using Large Hall until you load it again.');
  reverb.subscribe(({ impulseName }) => impulseNames.push(impulseName));
  await button('Load...').click();
  await expect.element(page.getByRole('combobox', { name: 'Loaded impulse file' })).toHaveValue('ir.wav');
  expect(getLoadedImpulse('ir.wav')?.channels[0]).toHaveLength(8000);
  // Different audio under a known name must not replace the first impulse, which other settings
  // may still refer to by name. It becomes ir 2.wav.
  length = 10;
  await button('Load...').click();
  await expect.poll(() => impulseNames.at(-1)).toBe('ir 2.wav');
  expect(getLoadedImpulse('ir 2.wav')?.channels[0]).toHaveLength(10);
  // The first audio again: it is recognised and gets its old name back, without a third entry.
  length = 9600;
  await button('Load...').click();
  await expect.poll(() => impulseNames.at(-1)).toBe('ir.wav');
  expect(getLoadedImpulse('ir.wav')?.channels[0]).toHaveLength(8000);
});

test('shows the dimensions of a room, and derives its decay from them', async () => {
  // Starts from a short decay, so that a result above 500 can only come from the button.
  const reverb = showEditor('fullReverb', { values: { decay: 100 } });
  expect(text()).toContain('Room: 12.1 x 8.1 x 4.6 m (width x depth x height)');
  await button('Set Decay From Room Size').click();
  expect(reverb.values.decay).toBeGreaterThan(500);
});

test('disables controls without effect', async () => {
  showEditor('guitarSuite');
  // More than one control is called Amount; the last one belongs to the cabinet.
  const amount = number('Amount').last();
  await expect.element(amount).toBeEnabled();
  await userEvent.selectOptions(page.getByRole('combobox', { name: 'Cabinet' }), 'None');
  await expect.element(amount).toBeDisabled();

  showEditor('centerChannelExtractor', { values: { range: 1 } });
  // The centre is the geometric mean, the square root of 80 * 8000 = 800 Hz, and not the midpoint.
  // The width is the difference, 7920 Hz. The band is fixed by the chosen range, so its start
  // cannot be edited.
  expect(text()).toContain('Band 80 Hz to 8 kHz: centre 800 Hz, width 7.92 kHz');
  await expect.element(number('Start')).toBeDisabled();
});
