import { inaudible } from '../mix/ringing';
import type { LiveMix } from './live-mix';
import type { MixerReport } from './mixer-messages';
import { OutputTap } from './output-tap';

type MeterReport = Extract<MixerReport, { type: 'meters' }>;

/** The position of playback after a block. */
export interface Moment {
  run: number | undefined;
  frame: number;
  /** The audio clock, in seconds. */
  time: number;
}

/** A timer that fires every `period` frames, at the end of a block. */
class Ticker {
  readonly #period: number;
  #passed = 0;

  constructor(period: number) {
    this.#period = Math.round(period);
  }

  passes(frames: number): boolean {
    this.#passed += frames;
    if (this.#passed < this.#period) return false;
    this.#passed = 0;
    return true;
  }
}

/** Reports what is played: meters 30 times a second, live values of effects 15 times, the output tap 20 times. */
export class Monitor {
  tapping = false;
  /** The number of silent frames until now. */
  silence = 0;
  readonly #rate: number;
  readonly #post: (report: MixerReport, transfer?: Transferable[]) => void;
  readonly #meters: Ticker;
  readonly #readouts: Ticker;
  readonly #taps: Ticker;
  readonly #played = new OutputTap();
  #left = 0;
  #right = 0;

  constructor(rate: number, post: (report: MixerReport, transfer?: Transferable[]) => void) {
    this.#rate = rate;
    this.#post = post;
    this.#meters = new Ticker(rate / 30);
    this.#readouts = new Ticker(rate / 15);
    this.#taps = new Ticker(rate / 20);
  }

  watch(outputs: readonly Float32Array[], mix: LiveMix, moment: Moment): void {
    const [left, right = left] = outputs;
    const leftPeak = peakOf(left);
    const rightPeak = peakOf(right);
    this.silence = leftPeak < inaudible && rightPeak < inaudible ? this.silence + left.length : 0;
    this.#left = Math.max(this.#left, leftPeak);
    this.#right = Math.max(this.#right, rightPeak);
    if (this.tapping) this.#tap(left, right, moment.frame);
    if (this.#meters.passes(left.length)) this.#post(this.#readMeters(mix, moment));
    if (this.#readouts.passes(left.length)) {
      const list = mix.readouts();
      if (list.length > 0) this.#post({ type: 'readouts', frame: moment.frame, list });
    }
  }

  /** Clears the peaks. Those from before a stop don't belong to the next playback. */
  forgetPeaks({ tracks }: LiveMix): void {
    for (const { meter } of tracks.values()) meter.clear();
    this.#left = 0;
    this.#right = 0;
  }

  #tap(left: Float32Array, right: Float32Array, frame: number): void {
    this.#played.push(left, right);
    if (!this.#taps.passes(left.length)) return;
    const { L, R } = this.#played.read();
    this.#post({ type: 'tap', frame, rate: this.#rate, L, R }, [L.buffer, R.buffer]);
  }

  /** Returns the peaks since the last call, and clears them. */
  #readMeters(mix: LiveMix, moment: Moment): MeterReport {
    const tracks: MeterReport['tracks'] = [];
    for (const [id, { meter }] of mix.tracks) tracks.push([id, meter.left, meter.right]);
    const master: MeterReport['master'] = [this.#left, this.#right];
    this.forgetPeaks(mix);
    return { type: 'meters', ...moment, master, tracks };
  }
}

function peakOf(samples: Float32Array): number {
  let peak = 0;
  for (let i = 0; i < samples.length; i++) peak = Math.max(peak, Math.abs(samples[i]));
  return peak;
}
