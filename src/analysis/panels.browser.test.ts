/*
 * Tests the analysis panels in a browser with generated signals, whose expected readings can be
 * worked out by hand. `open` has to run first in a test, because it sets the app and the file that
 * the other helpers and the tests use. Playback is simulated: `play` and `stop` replace the
 * engine's `playing` getter and emit the events that the panels listen to.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { createAppWithPanels, nextFrame } from '../panels/test-panels';
import { createChannel, openAudio } from '../waveform/commands/test-app';
import { registerAnalysisPanels } from './panels';

let app: App;
let file: AudioDocument;

const rate = 48000;
const sine = (frequency: number, level: number) => (i: number) =>
  level * Math.sin((2 * Math.PI * frequency * i) / rate);

/**
 * Creates a new app with one mono file for each call, then waits for the panel and one more frame,
 * so that the panel can be drawn before the test goes on.
 */
async function open(id: string, seconds: number, sample: (frame: number) => number): Promise<void> {
  app = await createAppWithPanels('files');
  registerAnalysisPanels(app);
  file = openAudio(app, [createChannel(seconds * rate, sample)]);
  app.dock!.openPanel(id, { focus: false });
  await app.dock!.whenReady(id);
  await nextFrame();
}

/** Sends samples of the output to the panels, as during playback. */
function play(L: Float32Array, R: Float32Array): void {
  vi.spyOn(app.engine, 'playing', 'get').mockReturnValue(true);
  app.engine.emit('tap', { frame: 0, rate, L, R });
}

/**
 * The transport event is needed as well as the getter: it makes the phase meter draw again, and
 * that draw starts the decay.
 */
function stop(): void {
  vi.spyOn(app.engine, 'playing', 'get').mockReturnValue(false);
  app.emit('transport', 'stopped');
}

describe('Amplitude Statistics', () => {
  // Finds a row by the exact text of its header and reads the cell next to it. A missing label
  // throws.
  const cell = (label: string) =>
    [...document.querySelectorAll('th')].find(({ textContent }) => textContent === label)!.nextElementSibling!
      .textContent;

  test('a scan measures the whole file, and the 0 dB reference shifts only RMS levels', async () => {
    const loud = sine(1000, 0.5);
    const soft = sine(1000, 0.05);
    // Five loud seconds, then five that are 20 dB softer, so the minimum, maximum, average and
    // total levels all differ.
    await open('amplitude', 10, (i) => (i < 5 * rate ? loud(i) : soft(i)));
    await userEvent.click(page.getByRole('button', { name: 'Scan File' }));
    await expect.element(page.getByText('Statistics for take.wav, entire file')).toBeVisible();
    const labels = [
      'Peak Amplitude',
      'Minimum RMS Amplitude',
      'Maximum RMS Amplitude',
      'Average RMS Amplitude',
      'Total RMS Amplitude',
      'Dynamic Range',
      'Measured Bit Depth',
    ];
    // A sine of level 0.5 peaks at -6.02 dB and has an RMS of -9.03 dB, the soft one -29.03 dB.
    // The average is the mean of the two RMS amplitudes, (0.3536 + 0.0354) / 2 = 0.1944 or -14.22
    // dB. The total is the mean power, (0.125 + 0.00125) / 2 = 0.0631 or -12.00 dB.
    const levels = ['-6.02 dB', '-29.03 dB', '-9.03 dB', '-14.22 dB', '-12.00 dB', '20.00 dB', '32 (float)'];
    expect(labels.map(cell)).toEqual(levels);
    // Close to the loud half alone, because loudness gating drops the soft half. Without gating it
    // would be near the total of -12 dB.
    expect(Number.parseFloat(cell('Integrated Loudness'))).toBeCloseTo(-9.2, 1);

    await userEvent.click(page.getByRole('tab', { name: 'RMS Settings' }));
    await userEvent.click(page.getByLabelText('Full-scale sine wave'));
    await userEvent.fill(page.getByLabelText('Window Width:'), '5000');
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByText('Scan again to apply the new window width.')).toBeVisible();
    // The entry of 5000 is expected to be stored as 1000.
    expect(app.prefs.get('amplitudeStats')).toEqual({ windowMs: 1000, ref: 'sine' });
    await userEvent.click(page.getByRole('tab', { name: 'General' }));
    // A full-scale sine has an RMS of -3.01 dB, so this reference raises RMS levels by 3.01:
    // -12.00 becomes -8.99. The peak stays, and so does the range, as a difference of two RMS
    // levels.
    expect(['Peak Amplitude', 'Total RMS Amplitude', 'Dynamic Range'].map(cell)).toEqual([
      '-6.02 dB',
      '-8.99 dB',
      '20.00 dB',
    ]);
  });

  test('the levels of both channels fit into a narrow panel', async () => {
    await open('amplitude', 1, sine(1000, 0.2));
    openAudio(app, [createChannel(rate, sine(1000, 0.2)), createChannel(rate, sine(1000, 0.2))]);
    await userEvent.click(page.getByRole('button', { name: 'Scan File' }));
    await expect.element(page.getByText('Statistics for')).toBeVisible();
    const panel = document.querySelector<HTMLElement>('.amplitude-panel')!;
    panel.style.width = '320px';
    const { scrollWidth, clientWidth } = panel.querySelector('[role="tabpanel"]')!;
    // Equal widths mean that nothing overflows sideways.
    expect(scrollWidth).toBe(clientWidth);
  });
});

describe('Frequency Analysis', () => {
  const reading = () => document.querySelector('.frequency-panel .reading')!.textContent;

  beforeEach(async () => {
    // 1031.25 Hz is exactly bin 22 of a 1024-point FFT at 48 kHz (46.875 Hz per bin), and it also
    // falls on a bin at larger powers of two. The peak therefore reads -6.0 dB at both sizes used
    // below.
    await open('frequency', 2, sine(1031.25, 0.5));
    await userEvent.click(page.getByRole('button', { name: 'Scan', exact: true }));
    await expect.poll(reading).toMatch(/^Whole file: peak 1,031 Hz \(C6\) at -6\.0 dB/);
  });

  test('a scan is shown until the selection changes', async () => {
    file.setSelection(0, rate);
    await expect.poll(reading).toMatch(/^Selection: /);
    // A selection of 100 frames is expected to give no reading of its own, so the playhead is
    // shown instead.
    file.setSelection(0, 100);
    await expect.poll(reading).toMatch(/^Playhead: /);
  });

  test('applies settings from a settings file or another tab at once', async () => {
    app.prefs.set('frequencyAnalysis', { ...app.prefs.get('frequencyAnalysis'), log: false, fft: 1024 });
    await expect.element(page.getByLabelText('Frequency scale')).toHaveValue('lin');
    await expect.poll(reading).toMatch(/^Whole file: peak 1,031 Hz \(C6\) at -6\.0 dB/);
  });

  test('a held trace stays when another file is opened', async () => {
    const slot = page.getByRole('button', { name: '1', exact: true });
    await userEvent.click(slot);
    // The second file is silent and has another sample rate, so a trace measured again from it
    // would differ.
    openAudio(app, [createChannel(44100, () => 0)], { sampleRate: 44100 });
    await expect.element(slot).toHaveAttribute('aria-pressed', 'true');
    await expect.element(page.getByText('Hold 1')).toBeVisible();
    await userEvent.click(page.getByRole('button', { name: 'Clear held traces' }));
    await expect.element(slot).toHaveAttribute('aria-pressed', 'false');
  });
});

describe('Phase Meter', () => {
  const left = Float32Array.from({ length: 8192 }, (_, i) => Math.sin(i / 10));
  const meter = () => document.querySelector('.phase-meter')!;

  test('shows the correlation of the output, decays to 0 after playback, and uses the tap only while shown', async () => {
    await open('phase', 1, () => 0);
    // The spy is set after the panel has opened, so it doesn't record the call that starts the
    // tap. Rendering the dock again must add no call, and closing the panel exactly one, with
    // `false`.
    const tap = vi.spyOn(app.engine, 'tap');
    app.dock!.render();
    play(
      left,
      left.map((sample) => -sample),
    );
    // One block is enough to reach -1.00, because the meter takes its first value without
    // smoothing.
    await expect.poll(() => meter().nextElementSibling!.textContent).toBe('-1.00');
    stop();
    await expect.poll(() => meter().nextElementSibling!.textContent).toBe('+0.00');
    await expect.poll(() => meter().ariaValueText).toBe('No signal');
    expect(tap).not.toHaveBeenCalled();
    app.dock!.closePanel('phase');
    expect(tap.mock.calls).toEqual([[false]]);
  });
});
