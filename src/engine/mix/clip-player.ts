import { clamp } from '../../core/numbers';
import { type ClipContext, ClipMixer } from './clip-mixer';
import { emptyTable } from './clip-table';
import { Crossfade } from './crossfade';
import { cosineCurve, fadeCurve } from './fade';
import type { ClipGroup } from './packed-graph';
import { addSignal } from './signal';
import { makeBuffers } from './sum';
import type { MixEffects } from './surround-effects';

/** Clips with their delay for latency compensation, in frames. */
interface Playing {
  readonly group: ClipGroup;
  readonly mixer: ClipMixer;
  readonly delay: number;
}

/** The fade out after the tail of effects, in frames. Filters still ring there, and would end with a click. */
const releaseFrames = 1024;

/** Scratch buffers for both sides of a crossfade, by number of channels. */
const scratchBuffers = new Map(
  [2, 6].map((channels) => [channels, [makeBuffers(channels), makeBuffers(channels)]]),
);

const noClips: ClipGroup = {
  id: null,
  clips: emptyTable,
  start: Number.POSITIVE_INFINITY,
  end: Number.NEGATIVE_INFINITY,
  heard: Number.NEGATIVE_INFINITY,
  fadeIn: 0,
  tail: 0,
};

/** Plays a group of clips through its effects. Crossfades to other clips or another delay. */
export class ClipPlayer {
  /** The group that it plays, or played last. */
  group = noClips;
  readonly effects: MixEffects | null;
  readonly #channels: number;
  readonly #context: ClipContext;
  readonly #scratch: (readonly Float64Array[])[];
  readonly #playing: Crossfade<Playing>;
  /** The tail of the effects, and the rest of it that is still to be played, in frames. */
  #tail = 0;
  #tailLeft = 0;
  /** Whether the effects have no audible state. Only then may they get a pre-roll, which mutes their output. */
  #atRest = false;
  /** The length of the pre-roll in the current block, and the frames until the effects' output is audible. */
  #preRoll = 0;
  #mutedFrames = Number.NEGATIVE_INFINITY;

  constructor(channels: number, context: ClipContext, effects: MixEffects | null) {
    this.effects = effects;
    this.#channels = channels;
    this.#context = context;
    this.#scratch = scratchBuffers.get(channels)!;
    this.#playing = new Crossfade(this.#makePlaying(noClips, 0));
  }

  /** The latency of its effects, in frames. */
  get latency(): number {
    return this.effects?.latency ?? 0;
  }

  /** Whether its clips were removed and the tail of its effects has ended. */
  get isFinished(): boolean {
    const { current, next, target } = this.#playing;
    return next === null && current === target && target.group === noClips && this.#tailLeft === 0;
  }

  set(group: ClipGroup, rampFrames = 0): void {
    const { target } = this.#playing;
    this.group = group;
    if (group === target.group) return;
    this.#playing.set(this.#makePlaying(group, target.delay), rampFrames);
    this.#tail = group.tail;
    this.effects?.set(group, rampFrames);
  }

  /** Removes its clips with a fade out. The tail of the effects is still played. */
  leave(rampFrames = 0): void {
    const { target } = this.#playing;
    if (target.group !== noClips) this.#playing.set(this.#makePlaying(noClips, target.delay), rampFrames);
  }

  /** Sets the total delay in frames, including the latency of its effects. */
  delay(frames: number, rampFrames = 0): void {
    const delay = Math.max(0, frames - this.latency);
    const { target } = this.#playing;
    if (delay !== target.delay) this.#playing.set({ ...target, delay }, rampFrames);
  }

  /** Continues pending changes. Returns whether more remain. */
  settle(): boolean {
    const changing = this.effects?.settle() ?? false;
    return changing || this.#playing.target.group === noClips;
  }

  restart(): void {
    this.#playing.finish();
    this.effects?.restart();
    this.#tailLeft = 0;
    this.#mutedFrames = Number.NEGATIVE_INFINITY;
  }

  /** Adds the latest block to a signal. Returns whether there is any sound. */
  add(signal: readonly Float64Array[], frames: number): boolean {
    const playing = this.#playing;
    playing.advance(frames);
    const { current, next, nextGain } = playing;
    if (!next && !this.effects) return this.#mixClips(current, signal, frames) > 0;
    const [sum, other] = this.#scratch;
    for (const channel of sum) channel.fill(0);
    this.#atRest ||= this.effects !== null && this.#tailLeft === 0;
    this.#preRoll = 0;
    let end = this.#mixClips(current, sum, frames);
    if (next) {
      for (const channel of other) channel.fill(0);
      end = Math.max(end, this.#mixClips(next, other, frames));
      for (let c = 0; c < sum.length; c++) {
        addSignal(sum[c], sum[c], frames, -nextGain.level, -nextGain.step);
        addSignal(sum[c], other[c], frames, nextGain.level, nextGain.step);
      }
    }
    const sounding = this.effects ? this.#processTail(this.effects, sum, end, frames) : end > 0 ? frames : 0;
    for (let c = 0; c < sum.length; c++) addSignal(signal[c], sum[c], sounding, 1, 0);
    return sounding > 0;
  }

  /** Runs the effects, also for their tail after the clips. Returns the number of frames with sound. */
  #processTail(effects: MixEffects, signal: readonly Float64Array[], end: number, frames: number): number {
    if (end > 0) this.#tailLeft = this.#tail + effects.latency + releaseFrames;
    const over = end + this.#tailLeft;
    const sounding = Math.min(frames, over);
    this.#tailLeft = over - sounding;
    if (sounding > 0) this.#process(effects, signal, sounding);
    // Ramps only advance while effects run: an effect that was added now would be missing at the start of the next
    // clip.
    else if (effects.isRamping) effects.process(signal, frames);
    if (this.#preRoll > 0) this.#mutedFrames = this.#preRoll + effects.latency;
    this.#mutePreRoll(signal, frames);
    this.#fadeOutTail(signal, sounding, over);
    return sounding;
  }

  /** Fades out towards the end of the tail. */
  #fadeOutTail(signal: readonly Float64Array[], frames: number, over: number): void {
    for (let i = Math.max(0, over - releaseFrames); i < frames; i++) {
      const gain = fadeCurve((over - i) / releaseFrames, cosineCurve);
      for (const channel of signal) channel[i] *= gain;
    }
  }

  /**
   * Runs the effects. A pre-roll is processed separately: effects with a long tail skip it, or removed sound would
   * echo.
   */
  #process(effects: MixEffects, signal: readonly Float64Array[], frames: number): void {
    const preRoll = Math.min(this.#preRoll, frames);
    if (preRoll === 0 || preRoll === frames) {
      effects.process(signal, frames, preRoll > 0);
      return;
    }
    const part = (from: number, to: number) => signal.map((channel) => channel.subarray(from, to));
    effects.process(part(0, preRoll), preRoll, true);
    effects.process(part(preRoll, frames), frames - preRoll);
  }

  /** Mutes the effects' output for a pre-roll, and fades in what follows. */
  #mutePreRoll(signal: readonly Float64Array[], frames: number): void {
    const { fadeIn } = this.group;
    const muted = this.#mutedFrames;
    const begins = clamp(muted, 0, frames);
    const risen = Math.min(frames, muted + fadeIn);
    for (const channel of signal) {
      channel.fill(0, 0, begins);
      for (let i = begins; i < risen; i++) channel[i] *= fadeCurve((i - muted) / fadeIn, cosineCurve);
    }
    this.#mutedFrames -= frames;
  }

  /** Mixes clips into a signal. Returns the frame where they end, 0 for none. */
  #mixClips({ group, mixer, delay }: Playing, signal: readonly Float64Array[], frames: number): number {
    const { history } = this.#context;
    const last = Math.min(group.end, history.end);
    let end = 0;
    for (let at = 0, run = 0; at < frames; at += run) {
      const isPlayed = history.find(delay + frames - at);
      run = Math.min(frames - at, history.run);
      const place = at - history.frame;
      const from = Math.max(history.frame, this.#atRest ? group.start : group.heard);
      const to = Math.min(history.frame + run, last);
      if (!isPlayed || from >= to) continue;
      mixer.add(signal, place + from, from, to - from);
      end = place + to;
      if (from < group.heard) this.#preRoll = place + Math.min(history.frame + run, group.heard);
      if (to > group.heard) this.#atRest = false;
    }
    return end;
  }

  #makePlaying(group: ClipGroup, delay: number): Playing {
    return { group, delay, mixer: new ClipMixer(group.clips, this.#channels, this.#context) };
  }
}
