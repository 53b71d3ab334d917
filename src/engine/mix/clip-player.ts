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
interface DelayedClips {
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
  audibleStart: Number.NEGATIVE_INFINITY,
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
  readonly #crossfade: Crossfade<DelayedClips>;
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
    this.#crossfade = new Crossfade(this.#delayClips(noClips, 0));
  }

  /** The latency of its effects, in frames. */
  get latency(): number {
    return this.effects?.latency ?? 0;
  }

  /** Whether its clips were removed and the tail of its effects has ended. */
  get isFinished(): boolean {
    const { current, next, target } = this.#crossfade;
    return next === null && current === target && target.group === noClips && this.#tailLeft === 0;
  }

  set(group: ClipGroup, rampFrames = 0): void {
    const { target } = this.#crossfade;
    this.group = group;
    if (group === target.group) return;
    this.#crossfade.set(this.#delayClips(group, target.delay), rampFrames);
    this.#tail = group.tail;
    this.effects?.set(group, rampFrames);
  }

  /** Removes its clips with a fade out. The tail of the effects is still played. */
  fadeOut(rampFrames = 0): void {
    const { target } = this.#crossfade;
    if (target.group !== noClips) this.#crossfade.set(this.#delayClips(noClips, target.delay), rampFrames);
  }

  /** Sets the total delay in frames, including the latency of its effects. */
  delay(frames: number, rampFrames = 0): void {
    const delay = Math.max(0, frames - this.latency);
    const { target } = this.#crossfade;
    if (delay !== target.delay) this.#crossfade.set({ ...target, delay }, rampFrames);
  }

  /** Continues pending changes. Returns whether more remain. */
  continueChanges(): boolean {
    const changing = this.effects?.continueChanges() ?? false;
    return changing || this.#crossfade.target.group === noClips;
  }

  restart(): void {
    this.#crossfade.finish();
    this.effects?.restart();
    this.#tailLeft = 0;
    this.#mutedFrames = Number.NEGATIVE_INFINITY;
  }

  /** Adds the latest block to a signal. Returns whether there is any sound. */
  add(signal: readonly Float64Array[], frames: number): boolean {
    const crossfade = this.#crossfade;
    crossfade.advance(frames);
    const { current, next, nextGain } = crossfade;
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
    const audibleFrames = this.effects
      ? this.#processTail(this.effects, sum, end, frames)
      : end > 0
        ? frames
        : 0;
    for (let c = 0; c < sum.length; c++) addSignal(signal[c], sum[c], audibleFrames, 1, 0);
    return audibleFrames > 0;
  }

  /** Runs the effects, also for their tail after the clips. Returns the number of frames with sound. */
  #processTail(effects: MixEffects, signal: readonly Float64Array[], end: number, frames: number): number {
    if (end > 0) this.#tailLeft = this.#tail + effects.latency + releaseFrames;
    const tailEnd = end + this.#tailLeft;
    const audibleFrames = Math.min(frames, tailEnd);
    this.#tailLeft = tailEnd - audibleFrames;
    if (audibleFrames > 0) this.#process(effects, signal, audibleFrames);
    // Ramps only advance while effects run: an effect that was added now would be missing at the start of the next
    // clip.
    else if (effects.isRamping) effects.process(signal, frames);
    if (this.#preRoll > 0) this.#mutedFrames = this.#preRoll + effects.latency;
    this.#mutePreRoll(signal, frames);
    this.#fadeOutTail(signal, audibleFrames, tailEnd);
    return audibleFrames;
  }

  /** Fades out towards the end of the tail. */
  #fadeOutTail(signal: readonly Float64Array[], frames: number, tailEnd: number): void {
    for (let i = Math.max(0, tailEnd - releaseFrames); i < frames; i++) {
      const gain = fadeCurve((tailEnd - i) / releaseFrames, cosineCurve);
      for (const channel of signal) channel[i] *= gain;
    }
  }

  /**
   * Runs the effects. A pre-roll is processed separately: effects with a long tail skip it, or removed sound would
   * echo.
   */
  #process(effects: MixEffects, signal: readonly Float64Array[], frames: number): void {
    const preRoll = Math.min(this.#preRoll, frames);
    // After a jump, the clip's own pre-roll replaces the one that the effects wait for.
    if (preRoll > 0 && effects.isInPreRoll) effects.restart();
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
    const audibleFrom = clamp(muted, 0, frames);
    const fadeInEnd = Math.min(frames, muted + fadeIn);
    for (const channel of signal) {
      channel.fill(0, 0, audibleFrom);
      for (let i = audibleFrom; i < fadeInEnd; i++)
        channel[i] *= fadeCurve((i - muted) / fadeIn, cosineCurve);
    }
    this.#mutedFrames -= frames;
  }

  /** Mixes clips into a signal. Returns the index in the block at which they end, 0 for none. */
  #mixClips({ group, mixer, delay }: DelayedClips, signal: readonly Float64Array[], frames: number): number {
    const { history } = this.#context;
    const last = Math.min(group.end, history.end);
    let end = 0;
    for (let at = 0, run = 0; at < frames; at += run) {
      const hasBegun = history.find(delay + frames - at);
      run = Math.min(frames - at, history.run);
      const timelineOffset = at - history.frame;
      const from = Math.max(history.frame, this.#atRest ? group.start : group.audibleStart);
      const to = Math.min(history.frame + run, last);
      if (!hasBegun || from >= to) continue;
      mixer.add(signal, timelineOffset + from, from, to - from);
      end = timelineOffset + to;
      if (from < group.audibleStart)
        this.#preRoll = timelineOffset + Math.min(history.frame + run, group.audibleStart);
      if (to > group.audibleStart) this.#atRest = false;
    }
    return end;
  }

  #delayClips(group: ClipGroup, delay: number): DelayedClips {
    return { group, delay, mixer: new ClipMixer(group.clips, this.#channels, this.#context) };
  }
}
