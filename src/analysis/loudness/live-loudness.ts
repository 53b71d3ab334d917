import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { formatReading } from '../../core/decibels';
import { buildElement } from '../../core/ui/element';
import { createLufsMeter, type LufsMeter } from '../../engine/analysis/lufs-meter';
import { type DspModule, loadDsp } from '../../engine/dsp';
import type { OutputTap } from '../../engine/engine';
import { createTapClient } from '../tap';

/** Shows the loudness of the output during playback. Each start of the playback resets the meter. */
export function createLiveLoudness(app: App) {
  // These texts change faster than a browser can translate them.
  const el = buildElement('div.live-loudness', { translate: 'no' });
  const readings = [buildElement('span'), buildElement('span'), buildElement('span')];
  let dsp: DspModule | null = null;
  let meter: {
    readonly lufs: LufsMeter;
    readonly rate: number;
    readonly channels: number;
    frame: number;
  } | null = null;

  const stopMeter = () => {
    meter?.lufs.free();
    meter = null;
  };
  const measure = ({ frame, rate, L, R }: OutputTap) => {
    if (!dsp) return;
    if (meter?.rate !== rate) stopMeter();
    // Taps come 20 times a second, and begin with silence after the start of playback.
    const tapFrames = Math.round(rate / 20);
    const passed = meter ? frame - meter.frame : 0;
    // The position may have jumped: by a seek, at the end of a loop or while the panel was hidden.
    const newFrames = passed > 0 && passed < 2 * tapFrames ? passed : tapFrames;
    if (!meter) {
      const channels = playsMono(app) ? 1 : 2;
      meter = { lufs: createLufsMeter(dsp, rate, channels), rate, channels, frame };
    }
    meter.frame = frame;
    const inputs = [L, R].slice(0, meter.channels);
    meter.lufs.push(inputs.map((samples) => samples.subarray(samples.length - newFrames)));
    const { momentary, shortTerm, integrated } = meter.lufs.result();
    const [m, s, i] = [momentary, shortTerm, integrated].map((value) => formatReading(value, 1));
    const texts = [`Momentary ${m}`, `Short-term ${s}`, `Integrated ${i} LUFS`];
    readings.forEach((reading, index) => {
      reading.textContent = texts[index];
    });
    if (!el.firstChild) el.append(readings[0], '  ', readings[1], '  ', readings[2]);
  };
  const tap = createTapClient(app, measure);
  app.on('transport', (state) => state === 'playing' && stopMeter());

  return {
    el,
    show() {
      tap.start();
      // If this fails, the line stays empty. Showing the panel again tries once more.
      if (!dsp) {
        loadDsp().then(
          (loaded) => {
            dsp = loaded;
          },
          () => undefined,
        );
      }
    },
    hide: () => tap.stop(),
  };
}

/** Whether a mono file is playing. The output has it on both channels, which together are 3 LU louder than the file. */
function playsMono(app: App): boolean {
  const file = activeAudioDocument(app);
  return file?.channelCount === 1 && app.transport.document === file;
}
