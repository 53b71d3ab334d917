import { nonEmptyRange } from '../../core/frame-range';
import { EffectHost } from '../mix/effect-host';
import { cosineCurve, fadeCurve } from '../mix/fade';
import { automationFrames } from '../mix/fader';
import { contiguousFrames, frameOnPath, type PlayPath } from '../mix/play-path';
import { SourceStore } from '../mix/source-store';
import { buffersOf } from '../mix/sources';
import { JumpDeclicker } from './jump-declicker';
import { LiveMix } from './live-mix';
import type { MixerCommand, MixerReport } from './mixer-messages';
import { type PlaybackPosition, PlaybackReporter } from './playback-reporter';

/** The length of ramps for changes during playback. Shorter: they click. Longer: they are noticed. */
const rampSeconds = 0.01;

/** The fade out after a stop, against a click. */
const releaseSeconds = 0.005;

/** The time that pre-rolls may take per block, in ms. Lower: playback starts later. Higher: other audio drops out. */
const preRollMs = 2;

/** The longest silence after which an echo may still follow. */
const maxPauseSeconds = 5;

/** The part of the audio thread that the player uses. */
export interface PlayerHost {
  /** The sample rate. */
  readonly rate: number;
  /** The audio clock, in seconds. */
  time(): number;
  post(report: MixerReport, transfer?: Transferable[]): void;
}

/**
 * The realtime part of playback: follows the engine's commands and renders one block after the other. It never waits:
 * missing audio is silent.
 */
export class Player {
  readonly #host: PlayerHost;
  readonly #store = new SourceStore();
  /** Sources found missing since the last play; each is reported once. */
  readonly #missing = new Set<string>();
  readonly #mix = new LiveMix(this.#store, (...dropout) => this.#reportUnderrun(...dropout));
  readonly #reporter: PlaybackReporter;
  readonly #declicker: JumpDeclicker;
  /** The latency that was last reported, in frames. */
  #latency = 0;
  readonly #position: PlaybackPosition = { run: undefined, frame: 0, time: 0 };
  #path: PlayPath = { to: null, loop: null };
  #playing = false;
  /** The remaining frames of the fade out after a stop. */
  #releaseRemaining = 0;
  /** The remaining frames of pre-roll, for which playback waits. */
  #preRollRemaining = 0;
  #failed = false;

  constructor(host: PlayerHost) {
    this.#host = host;
    this.#reporter = new PlaybackReporter(host.rate, (report, transfer) => host.post(report, transfer));
    this.#declicker = new JumpDeclicker(this.#releaseFrames);
  }

  receive(command: MixerCommand): void {
    switch (command.type) {
      case 'init':
        this.#mix.setEffects(command.module && this.#startEffects(command.module));
        this.#reportLatency();
        break;
      case 'graph':
        this.#mix.setGraph(command.change, this.#isAudible ? Math.round(this.#host.rate * rampSeconds) : 0);
        this.#reportLatency();
        break;
      case 'chunk':
        this.#store.put(command);
        break;
      case 'drop':
        for (const channels of this.#store.drop(command.key, command.index)) {
          this.#host.post({ type: 'used', channels }, buffersOf(channels));
        }
        break;
      case 'play':
        this.#setPath(command);
        this.#missing.clear();
        this.#reporter.clear(this.#mix);
        this.#moveTo(command.from, command.run, command.withPreRoll);
        this.#playing = true;
        break;
      case 'seek':
        this.#moveTo(command.frame, command.run, command.withPreRoll);
        this.#playing ||= command.plays === true;
        break;
      case 'stop':
        if (this.#playing) this.#releaseRemaining = this.#releaseFrames;
        this.#playing = false;
        this.#setPosition(this.#position.frame, command.run);
        break;
      case 'loop':
        this.#setPath({ ...this.#path, loop: command.loop });
        break;
      case 'skip':
        this.#setPath({ ...this.#path, skip: command.skip });
        break;
      case 'end':
        this.#setPath({ ...this.#path, to: command.to });
        break;
      case 'tap':
        this.#reporter.isTapOn = command.on;
    }
  }

  /** Renders a block of one or two channels. After an error it is silent, and the next one is tried again. */
  render(outputs: readonly Float32Array[]): void {
    for (const output of outputs) output.fill(0);
    try {
      if (!this.#isAudible) {
        this.#mix.warmUp(this.#position.frame);
        return;
      }
      if (!this.#playing) {
        this.#release(outputs);
        return;
      }
      if (this.#preRollRemaining > 0) {
        this.#preRoll(outputs);
        return;
      }
      this.#play(outputs);
      this.#declicker.process(outputs);
      this.#reportLatency();
      this.#position.time = this.#host.time() + outputs[0].length / this.#host.rate;
      this.#reporter.report(outputs, this.#mix, this.#position);
    } catch (error) {
      for (const output of outputs) output.fill(0);
      if (!this.#failed) this.#fail(error);
      this.#failed = true;
    }
  }

  get #isAudible(): boolean {
    return this.#playing || this.#releaseRemaining > 0;
  }

  get #releaseFrames(): number {
    return Math.round(this.#host.rate * releaseSeconds);
  }

  /** Renders the fade out after a stop, then resets the mix. */
  #release(outputs: readonly Float32Array[]): void {
    const remaining = this.#releaseRemaining;
    const frames = Math.min(remaining, outputs[0].length);
    this.#releaseRemaining -= frames;
    // Playback that still waited for pre-rolls stays silent.
    if (this.#preRollRemaining <= 0)
      this.#mix.render(this.#position.frame + this.#releaseFrames - remaining, frames, outputs, 0, frames);
    for (const output of outputs) {
      for (let i = 0; i < frames; i++)
        output[i] *= fadeCurve((remaining - i) / this.#releaseFrames, cosineCurve);
    }
    if (this.#releaseRemaining > 0) return;
    this.#mix.restart();
    this.#reportLatency();
  }

  /** Processes the pre-rolls of effects whose sound begins now, in a part of the time of a silent block. */
  #preRoll(outputs: readonly Float32Array[]): void {
    const end = Date.now() + preRollMs;
    while (this.#preRollRemaining > 0 && Date.now() < end) {
      this.#mix.advancePreRolls(this.#position.frame - this.#preRollRemaining);
      this.#preRollRemaining -= automationFrames;
    }
    this.#declicker.wait(outputs);
    // Playback begins with the next block at the earliest. Without a report, the playhead would run ahead.
    this.#reportPosition(this.#position.frame, this.#host.time() + outputs[0].length / this.#host.rate);
  }

  #play(outputs: readonly Float32Array[]): void {
    const frames = outputs[0].length;
    let jumpedAt = -1;
    let done = 0;
    while (done < frames) {
      const frame = frameOnPath(this.#path, this.#position.frame);
      const contiguous = this.#contiguousFrames(frame);
      const run = Math.min(frames - done, contiguous);
      if (run <= 0) break;
      if (frame !== this.#position.frame) jumpedAt = done;
      this.#mix.render(frame, run, outputs, done, contiguous);
      this.#position.frame = frame + run;
      done += run;
    }
    if (jumpedAt >= 0) {
      // A short loop jumps many times within a block. The last jump is enough for the engine.
      const time = this.#host.time() + jumpedAt / this.#host.rate;
      this.#reportPosition(this.#position.frame - (done - jumpedAt), time, true);
    }
    const next = frameOnPath(this.#path, this.#position.frame);
    if (this.#contiguousFrames(next) > 0) return;
    this.#playing = false;
    this.#position.frame = Math.min(next, this.#path.to ?? next);
    this.#host.post({ type: 'ended', run: this.#position.run, frame: this.#position.frame });
  }

  #setPath(path: PlayPath): void {
    const { frame } = this.#position;
    if (this.#playing && frameOnPath(path, frame) !== frameOnPath(this.#path, frame)) {
      this.#declicker.jumpWithTail(this.#latency, this.#mix.framesAhead);
    }
    this.#path = path;
    this.#mix.end = (nonEmptyRange(path.loop) ? null : path.to) ?? Number.POSITIVE_INFINITY;
  }

  /**
   * The number of contiguous frames. At the end of the path, the latency of the mix and the tail of its effects are
   * added.
   */
  #contiguousFrames(frame: number): number {
    const frames = contiguousFrames(this.#path, frame);
    if (frame + frames !== this.#mix.end) return frames;
    const remaining = frames + this.#latency;
    const hasTail = remaining <= 0 && this.#reporter.silentFrames <= maxPauseSeconds * this.#host.rate;
    return hasTail ? remaining + this.#mix.tail : remaining;
  }

  #moveTo(frame: number, run: number | undefined, withPreRoll = true): void {
    this.#releaseRemaining = 0;
    this.#mix.restart();
    this.#preRollRemaining = withPreRoll ? this.#mix.preparePreRolls(frame) : 0;
    this.#reportLatency();
    if (this.#playing) this.#declicker.jump(this.#latency);
    else this.#declicker.reset();
    this.#setPosition(frame, run);
  }

  #setPosition(frame: number, run: number | undefined): void {
    this.#position.frame = frame;
    this.#position.run = run;
    this.#reportPosition(frame, this.#host.time());
  }

  #startEffects(module: WebAssembly.Module): EffectHost | null {
    try {
      return EffectHost.start(module, this.#host.rate);
    } catch (error) {
      this.#fail(error);
      return null;
    }
  }

  #reportUnderrun(key: string, frame: number, at: number): void {
    // After a stop, audio still has time to arrive until the next play.
    if (!this.#playing || this.#missing.has(key)) return;
    this.#missing.add(key);
    this.#host.post({ type: 'underrun', key, frame, at });
  }

  #reportLatency(): void {
    if (this.#mix.latency === this.#latency) return;
    this.#latency = this.#mix.latency;
    this.#host.post({ type: 'latency', frames: this.#latency });
  }

  #reportPosition(frame: number, time: number, jumped = false): void {
    this.#host.post({ type: 'pos', run: this.#position.run, frame, time, jumped });
  }

  #fail(error: unknown): void {
    const message = error instanceof Error ? error.message : String(error);
    this.#host.post({ type: 'error', message });
  }
}
