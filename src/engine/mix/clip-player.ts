import { clamp } from '../../core/numbers';
import { ClipMixer, type ClipSetting } from './clip-mixer';
import { emptyTable } from './clip-table';
import { cosineCurve, fadeCurve } from './fade';
import type { ClipGroup } from './packed-graph';
import { addSignal } from './signal';
import { Succession } from './succession';
import { makeBuffers } from './sum';
import type { MixEffects } from './surround-effects';

/** Clips, and by how many frames they play after others so that all are heard in time. */
interface Playing {
  readonly group: ClipGroup;
  readonly mixer: ClipMixer;
  readonly late: number;
}

/** Frames that effects fade out in behind their tail. Filters still swing there, and would end with a click. */
const releaseFrames = 1024;

/** Room for what is heard and for what follows it, by the number of channels. */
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

/** Plays a group of clips through its effects. Other clips, and another delay, are faded over to. */
export class ClipPlayer {
  /** The group that it plays, or played last. */
  group = nobody;
  readonly effects: MixEffects | null;
  readonly #channels: number;
  readonly #setting: ClipSetting;
  readonly #room: (readonly Float64Array[])[];
  readonly #playing: Succession<Playing>;
  /** For how many frames the effects ring behind the clips, and for how many they still do. */
  #tail = 0;
  #ringing = 0;
  /** Whether the effects hold nothing that is heard. Only then may they hear a run-in, which silences them. */
  #atRest = false;
  /** How many frames at the start of the piece at hand only the effects hear, and when what they make begins to be heard. */
  #runIn = 0;
  #unheard = Number.NEGATIVE_INFINITY;

  constructor(channels: number, setting: ClipSetting, effects: MixEffects | null) {
    this.effects = effects;
    this.#channels = channels;
    this.#setting = setting;
    this.#room = rooms.get(channels)!;
    this.#playing = new Succession(this.#makePlaying(nobody, 0));
  }

  /** By how many frames its sound would lag behind the timeline without a delay. */
  get latency(): number {
    return this.effects?.latency ?? 0;
  }

  /** Whether its clips are gone and its effects have rung out. */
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

  /** Fades its clips out. The effects ring on. */
  leave(glide = 0): void {
    const { wanted } = this.#playing;
    if (wanted.group !== nobody) this.#playing.set(this.#makePlaying(nobody, wanted.late), glide);
  }

  /** Has the sound come so many frames late, effects included. */
  delay(frames: number, glide = 0): void {
    const late = Math.max(0, frames - this.latency);
    const { wanted } = this.#playing;
    if (late !== wanted.late) this.#playing.set({ ...wanted, late }, glide);
  }

  /** Goes on with changes that take their time. Answers whether there are more to come. */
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

  /** Adds the latest frames of the trail. Answers whether there is any sound. */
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

  /** Runs the effects, and on behind the clips' end. Answers for how many frames there is sound. */
  #ring(effects: MixEffects, signal: readonly Float64Array[], end: number, frames: number): number {
    if (end > 0) this.#ringing = this.#tail + effects.latency + releaseFrames;
    const over = end + this.#ringing;
    const sounding = Math.min(frames, over);
    this.#ringing = over - sounding;
    if (sounding > 0) this.#process(effects, signal, sounding);
    // A clip that is still to come would otherwise begin without an effect that it has got meanwhile.
    else if (effects.changing) effects.process(signal, frames);
    if (this.#runIn > 0) this.#unheard = this.#runIn + effects.latency;
    this.#letIn(signal, frames);
    this.#letOut(signal, sounding, over);
    return sounding;
  }

  /** Has the sound fade out towards the frame at which it is over. */
  #letOut(signal: readonly Float64Array[], frames: number, over: number): void {
    for (let i = Math.max(0, over - releaseFrames); i < frames; i++) {
      const gain = fadeCurve((over - i) / releaseFrames, cosineCurve);
      for (const channel of signal) channel[i] *= gain;
    }
  }

  /** Effects that ring begin where a run-in ends, or what was cut out would echo. */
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

  /** Leaves out what effects make of a run-in. They are late, so what comes behind it has to rise here, too. */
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

  /** Answers where the clips end within the frames; 0 when there is none. */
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
