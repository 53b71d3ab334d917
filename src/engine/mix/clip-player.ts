import { clamp } from '../../core/numbers';
import { ClipMixer, type ClipSetting } from './clip-mixer';
import { emptyTable } from './clip-table';
import { cosineCurve, fadeCurve } from './fade';
import type { ClipGroup } from './packed-graph';
import { addSignal } from './signal';
import { Succession } from './succession';
import { makeBuffers } from './sum';
import type { MixEffects } from './surround-effects';

/** Clips with their delay for latency compensation, in frames. */
interface Playing {
  readonly group: ClipGroup;
  readonly mixer: ClipMixer;
  readonly late: number;
}

/** The fade out after the tail of effects, in frames. Filters still ring there, and would end with a click. */
const releaseFrames = 1024;

/** Scratch buffers for both sides of a crossfade, by number of channels. */
const rooms = new Map([2, 6].map((channels) => [channels, [makeBuffers(channels), makeBuffers(channels)]]));

const nobody: ClipGroup = {
  id: null,
  clips: emptyTable,
  start: Number.POSITIVE_INFINITY,
  end: Number.NEGATIVE_INFINITY,
  heard: Number.NEGATIVE_INFINITY,
  rise: 0,
  tail: 0,
};

/** Plays a group of clips through its effects. Crossfades to other clips or another delay. */
export class ClipPlayer {
  /** The group that it plays, or played last. */
  group = nobody;
  readonly effects: MixEffects | null;
  readonly #channels: number;
  readonly #setting: ClipSetting;
  readonly #room: (readonly Float64Array[])[];
  readonly #playing: Succession<Playing>;
  /** The tail of the effects, and the rest of it that is still to be played, in frames. */
  #tail = 0;
  #ringing = 0;
  /** Whether the effects have no audible state. Only then may they get a pre-roll, which mutes their output. */
  #atRest = false;
  /** The length of the pre-roll in the current block, and the frames until the effects' output is audible. */
  #runIn = 0;
  #unheard = Number.NEGATIVE_INFINITY;

  constructor(channels: number, setting: ClipSetting, effects: MixEffects | null) {
    this.effects = effects;
    this.#channels = channels;
    this.#setting = setting;
    this.#room = rooms.get(channels)!;
    this.#playing = new Succession(this.#makePlaying(nobody, 0));
  }

  /** The latency of its effects, in frames. */
  get latency(): number {
    return this.effects?.latency ?? 0;
  }

  /** Whether its clips were removed and the tail of its effects has ended. */
  get silent(): boolean {
    const { heard, next, wanted } = this.#playing;
    return next === null && heard === wanted && wanted.group === nobody && this.#ringing === 0;
  }

  set(group: ClipGroup, glide = 0): void {
    const { wanted } = this.#playing;
    this.group = group;
    if (group === wanted.group) return;
    this.#playing.set(this.#makePlaying(group, wanted.late), glide);
    this.#tail = group.tail;
    this.effects?.set(group, glide);
  }

  /** Removes its clips with a fade out. The tail of the effects is still played. */
  leave(glide = 0): void {
    const { wanted } = this.#playing;
    if (wanted.group !== nobody) this.#playing.set(this.#makePlaying(nobody, wanted.late), glide);
  }

  /** Sets the total delay in frames, including the latency of its effects. */
  delay(frames: number, glide = 0): void {
    const late = Math.max(0, frames - this.latency);
    const { wanted } = this.#playing;
    if (late !== wanted.late) this.#playing.set({ ...wanted, late }, glide);
  }

  /** Continues pending changes. Returns whether more remain. */
  settle(): boolean {
    const changing = this.effects?.settle() ?? false;
    return changing || this.#playing.wanted.group === nobody;
  }

  restart(): void {
    this.#playing.arrive();
    this.effects?.restart();
    this.#ringing = 0;
    this.#unheard = Number.NEGATIVE_INFINITY;
  }

  /** Adds the latest block to a signal. Returns whether there is any sound. */
  add(signal: readonly Float64Array[], frames: number): boolean {
    const playing = this.#playing;
    playing.move(frames);
    const { heard, next, share } = playing;
    if (!next && !this.effects) return this.#read(heard, signal, frames) > 0;
    const [sum, other] = this.#room;
    for (const channel of sum) channel.fill(0);
    this.#atRest ||= this.effects !== null && this.#ringing === 0;
    this.#runIn = 0;
    let end = this.#read(heard, sum, frames);
    if (next) {
      for (const channel of other) channel.fill(0);
      end = Math.max(end, this.#read(next, other, frames));
      for (let c = 0; c < sum.length; c++) {
        addSignal(sum[c], sum[c], frames, -share.level, -share.step);
        addSignal(sum[c], other[c], frames, share.level, share.step);
      }
    }
    const sounding = this.effects ? this.#ring(this.effects, sum, end, frames) : end > 0 ? frames : 0;
    for (let c = 0; c < sum.length; c++) addSignal(signal[c], sum[c], sounding, 1, 0);
    return sounding > 0;
  }

  /** Runs the effects, also for their tail after the clips. Returns the number of frames with sound. */
  #ring(effects: MixEffects, signal: readonly Float64Array[], end: number, frames: number): number {
    if (end > 0) this.#ringing = this.#tail + effects.latency + releaseFrames;
    const over = end + this.#ringing;
    const sounding = Math.min(frames, over);
    this.#ringing = over - sounding;
    if (sounding > 0) this.#process(effects, signal, sounding);
    // Ramps only advance while effects run: an effect that was added now would be missing at the start of the next
    // clip.
    else if (effects.changing) effects.process(signal, frames);
    if (this.#runIn > 0) this.#unheard = this.#runIn + effects.latency;
    this.#letIn(signal, frames);
    this.#letOut(signal, sounding, over);
    return sounding;
  }

  /** Fades out towards the end of the tail. */
  #letOut(signal: readonly Float64Array[], frames: number, over: number): void {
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
    const runIn = Math.min(this.#runIn, frames);
    if (runIn === 0 || runIn === frames) {
      effects.process(signal, frames, runIn > 0);
      return;
    }
    const part = (from: number, to: number) => signal.map((channel) => channel.subarray(from, to));
    effects.process(part(0, runIn), runIn, true);
    effects.process(part(runIn, frames), frames - runIn);
  }

  /** Mutes the effects' output for a pre-roll, and fades in what follows. */
  #letIn(signal: readonly Float64Array[], frames: number): void {
    const { rise } = this.group;
    const begins = clamp(this.#unheard, 0, frames);
    const risen = Math.min(frames, this.#unheard + rise);
    for (const channel of signal) {
      channel.fill(0, 0, begins);
      for (let i = begins; i < risen; i++) channel[i] *= fadeCurve((i - this.#unheard) / rise, cosineCurve);
    }
    this.#unheard -= frames;
  }

  /** Mixes clips into a signal. Returns the frame where they end, 0 for none. */
  #read({ group, mixer, late }: Playing, signal: readonly Float64Array[], frames: number): number {
    const { trail } = this.#setting;
    const last = Math.min(group.end, trail.end);
    let end = 0;
    for (let at = 0, run = 0; at < frames; at += run) {
      const isPlayed = trail.look(late + frames - at);
      run = Math.min(frames - at, trail.run);
      const place = at - trail.frame;
      const from = Math.max(trail.frame, this.#atRest ? group.start : group.heard);
      const to = Math.min(trail.frame + run, last);
      if (!isPlayed || from >= to) continue;
      mixer.add(signal, place + from, from, to - from);
      end = place + to;
      if (from < group.heard) this.#runIn = place + Math.min(trail.frame + run, group.heard);
      if (to > group.heard) this.#atRest = false;
    }
    return end;
  }

  #makePlaying(group: ClipGroup, late: number): Playing {
    return { group, late, mixer: new ClipMixer(group.clips, this.#channels, this.#setting) };
  }
}
