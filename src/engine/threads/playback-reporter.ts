import { silenceThreshold } from '../mix/tail-length';
import type { LiveMix } from './live-mix';
import type { MixerReport } from './mixer-messages';
import { OutputTapBuffer } from './output-tap';

type MeterReport = Extract<MixerReport, { type: 'meters' }>;

/** The position of playback after a block. */
export interface PlaybackPosition {
  run: number | undefined;
  frame: number;
  /** The audio clock, in seconds. */
  time: number;
}

/** A timer that fires every `period` frames, at the end of a block. */
class FrameTimer {
  readonly #period: number;
  #passed = 0;

  constructor(period: number) {
    this.#period = Math.round(period);
  }

  advance(frames: number): boolean {
    this.#passed += frames;
    if (this.#passed < this.#period) return false;
    this.#passed = 0;
    return true;
  }
}

/** Reports what is played: meters 30 times a second, live values of effects 15 times, the output tap 20 times. */
export class PlaybackReporter {
  isTapOn = false;
  /** The length of the current silence, in frames. 0 while there is sound. */
  silentFrames = 0;
  readonly #rate: number;
  readonly #post: (report: MixerReport, transfer?: Transferable[]) => void;
  readonly #meters: FrameTimer;
  readonly #readouts: FrameTimer;
  readonly #taps: FrameTimer;
  readonly #outputTap = new OutputTapBuffer();
  #leftPeak = 0;
  #rightPeak = 0;

  constructor(rate: number, post: (report: MixerReport, transfer?: Transferable[]) => void) {
    this.#rate = rate;
    this.#post = post;
    this.#meters = new FrameTimer(rate / 30);
    this.#readouts = new FrameTimer(rate / 15);
    this.#taps = new FrameTimer(rate / 20);
  }

  report(outputs: readonly Float32Array[], mix: LiveMix, position: PlaybackPosition): void {
    const [left, right = left] = outputs;
    const leftPeak = peakOf(left);
    const rightPeak = peakOf(right);
    this.silentFrames =
      leftPeak < silenceThreshold && rightPeak < silenceThreshold ? this.silentFrames + left.length : 0;
    this.#leftPeak = Math.max(this.#leftPeak, leftPeak);
    this.#rightPeak = Math.max(this.#rightPeak, rightPeak);
    if (this.isTapOn) this.#tap(left, right, position.frame);
    if (this.#meters.advance(left.length)) this.#post(this.#readMeters(mix, position));
    if (this.#readouts.advance(left.length)) {
      const list = mix.readouts();
      if (list.length > 0) this.#post({ type: 'readouts', frame: position.frame, list });
    }
  }

  /** Clears the peaks and the output tap. What was played before a stop doesn't belong to the next playback. */
  clear(mix: LiveMix): void {
    this.#clearPeaks(mix);
    this.#outputTap.clear();
  }

  #clearPeaks({ tracks }: LiveMix): void {
    for (const { meter } of tracks.values()) meter.clear();
    this.#leftPeak = 0;
    this.#rightPeak = 0;
  }

  #tap(left: Float32Array, right: Float32Array, frame: number): void {
    this.#outputTap.push(left, right);
    if (!this.#taps.advance(left.length)) return;
    const { L, R } = this.#outputTap.read();
    this.#post({ type: 'tap', frame, rate: this.#rate, L, R }, [L.buffer, R.buffer]);
  }

  /** Returns the peaks since the last call, and clears them. */
  #readMeters(mix: LiveMix, position: PlaybackPosition): MeterReport {
    const tracks: MeterReport['tracks'] = [];
    for (const [id, { meter }] of mix.tracks) tracks.push([id, meter.left, meter.right]);
    const master: MeterReport['master'] = [this.#leftPeak, this.#rightPeak];
    this.#clearPeaks(mix);
    return { type: 'meters', ...position, master, tracks };
  }
}

function peakOf(samples: Float32Array): number {
  let peak = 0;
  for (let i = 0; i < samples.length; i++) peak = Math.max(peak, Math.abs(samples[i]));
  return peak;
}
