import { Cable } from './cable';
import type { ClipSetting } from './clip-mixer';
import { ClipPlayer } from './clip-player';
import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import { Fader, type Gains } from './fader';
import { findSuccessors } from './find-successors';
import { Glide } from './glide';
import { Meter } from './meter';
import type { PackedTrack } from './packed-graph';
import type { Patch } from './patch';
import { foldRamped, scaleRamped } from './signal';
import { makeBuffers, Sum } from './sum';
import { type MixEffects, makeMixEffects, SurroundEffects } from './surround-effects';
import type { Trail } from './trail';

/** The dependencies that all tracks of a mix share. */
export interface MixSetting extends ClipSetting {
  readonly trail: Trail;
  /** Null: effects are left out. */
  readonly effects: EffectHost | null;
}

/** A destination of a track: its output, or a send before or after the fader. */
export interface Connection {
  readonly to: Sum;
  readonly patch: Patch;
  readonly beforeFader?: boolean;
}

interface Plug {
  readonly cable: Cable;
  readonly beforeFader: boolean;
  /** False: it fades out. */
  wanted: boolean;
}

const unity: Gains = { left: 1, right: 1, leftStep: 0, rightStep: 0 };
const stereo = makeBuffers(2);
const six = makeBuffers(6);

/**
 * Mixes one track, and fades it out after it was removed from the graph. Signal flow: clips with their effects, mono,
 * polarity, track effects, pre-fader sends, fader, meter, post-fader sends and output.
 */
export class TrackMixer {
  readonly channels: number;
  readonly isBus: boolean;
  /** The sum of all tracks that feed this bus. */
  readonly input: Sum;
  readonly meter = new Meter();
  /** The latest state of the track. Null: not set yet. */
  track: PackedTrack | null = null;
  readonly #setting: MixSetting;
  readonly #fader: Fader;
  readonly #effects: MixEffects | null;
  #players: readonly ClipPlayer[] = [];
  readonly #mono = new Glide(0);
  readonly #polarity = new Glide(1);
  #plugs: Plug[] = [];

  constructor({ bus }: PackedTrack, channels: number, setting: MixSetting) {
    this.channels = channels;
    this.isBus = Boolean(bus);
    this.input = new Sum(channels);
    this.#setting = setting;
    this.#fader = new Fader(setting.trail);
    this.#effects = setting.effects && makeMixEffects(setting.effects, channels);
  }

  /**
   * Applies changes of the track, with ramps of `glide` frames. Returns the number of frames until the output of a new
   * track is valid.
   */
  set(track: PackedTrack, glide: number): number {
    // A new track fades in by its connections, so nothing else needs a ramp.
    const pace = this.track ? glide : 0;
    this.#mono.set(track.mono && this.channels === 2 ? 1 : 0, pace);
    this.#effects?.set(track, pace);
    // The input of new effects fades in before that: a delay would repeat an abrupt beginning as a click.
    const rise = !this.track && this.#effects && !this.#effects.empty ? glide : 0;
    if (rise > 0) this.#polarity.set(0);
    this.#polarity.set(track.invert ? -1 : 1, rise || pace);
    if (track.clips !== this.track?.clips) this.#setClips(track, pace);
    this.track = track;
    return this.latency + rise;
  }

  /**
   * Connects the track to its destinations, the output first, and fades out all other connections, after `wait` frames.
   */
  connect(connections: readonly Connection[], glide: number, wait = 0): void {
    // In a 5.1 destination, the surround panner replaces the pan.
    const panned = this.channels === 2 && connections[0]?.to.channels.length === 2;
    if (this.track && connections.length > 0) {
      const { gain, pan, volumeEnv, panEnv } = this.track;
      const panLaw = panned ? this.#setting.panLaw : undefined;
      this.#fader.set({ gain, pan, volumeEnv, panEnv, panLaw }, this.#plugs.length > 0 ? glide : 0);
    }
    const before = new Set(this.#plugs);
    for (const { to, patch, beforeFader = false } of connections) {
      let plug = [...before].find(
        ({ cable, ...kept }) => cable.to === to && kept.beforeFader === beforeFader,
      );
      if (plug) before.delete(plug);
      else this.#plugs.push((plug = { cable: new Cable(to), beforeFader, wanted: true }));
      plug.wanted = true;
      plug.cable.set(patch, glide, wait);
    }
    for (const plug of before) {
      plug.wanted = false;
      plug.cable.set([], glide, wait);
    }
  }

  /** The latency of its effects, in frames. */
  get latency(): number {
    return this.#effects?.latency ?? 0;
  }

  /** Whether it has no connections: it is new, or it was removed and has faded out. */
  get gone(): boolean {
    return this.#plugs.length === 0;
  }

  free(): void {
    this.#effects?.free();
    for (const { effects } of this.#players) effects?.free();
  }

  /** Clears all state and ends all ramps. */
  restart(): void {
    this.#effects?.restart();
    for (const player of this.#players) player.restart();
    for (const { cable } of this.#plugs) cable.restart();
    this.#mono.arrive();
    this.#polarity.arrive();
    this.#fader.arrive();
    this.settle();
  }

  /** Continues pending changes. Returns whether more remain. */
  settle(): boolean {
    let unsettled = this.#effects?.settle() ?? false;
    for (const player of this.#players) if (player.settle()) unsettled = true;
    if (this.#players.some(({ silent }) => silent)) {
      for (const { silent, effects } of this.#players) if (silent) effects?.free();
      this.#players = this.#players.filter(({ silent }) => !silent);
    }
    for (const { cable } of this.#plugs) if (cable.settle()) unsettled = true;
    const isUsed = ({ wanted, cable }: Plug) => wanted || !cable.idle;
    if (!this.#plugs.every(isUsed)) this.#plugs = this.#plugs.filter(isUsed);
    return unsettled;
  }

  /** The first pass of latency compensation: reports the lowest possible latency to all destinations. */
  announceLatency(): void {
    let { earliest } = this.input;
    for (const { latency } of this.#players) earliest = Math.max(earliest, latency);
    earliest += this.#effects?.latency ?? 0;
    for (const plug of this.#plugs) {
      if (this.#counts(plug)) plug.cable.to.earliest = Math.max(plug.cable.to.earliest, earliest);
    }
  }

  /** The second pass of latency compensation: delays early signals, so that all inputs of a sum are aligned. */
  alignSignals(glide: number): void {
    let late = Number.POSITIVE_INFINITY;
    for (const plug of this.#plugs) if (this.#counts(plug)) late = Math.min(late, plug.cable.to.late);
    if (late === Number.POSITIVE_INFINITY) return;
    for (const plug of this.#plugs) {
      if (this.#counts(plug)) plug.cable.delay(plug.cable.to.late - late, glide);
    }
    this.#fader.late = late;
    this.input.late = late - (this.#effects?.latency ?? 0);
    for (const player of this.#players) player.delay(this.input.late, glide);
  }

  /** Mixes the latest block, which begins at `frame`. */
  render(frame: number, frames: number, metered: boolean): void {
    const room = this.#setting.effects?.room;
    const signal = room?.track(this.channels) ?? (this.channels === 6 ? six : stereo);
    let sounding = this.#start(signal);
    for (const player of this.#players) if (player.add(signal, frames)) sounding = true;
    this.#mono.move(frames);
    this.#polarity.move(frames);
    if (!this.#mono.restsAt(0)) {
      foldRamped(signal[0], signal[1], frames, this.#mono.level, this.#mono.step);
    }
    if (!this.#polarity.restsAt(1)) {
      for (const channel of signal) scaleRamped(channel, frames, this.#polarity.level, this.#polarity.step);
    }
    if (this.#effects && !this.#effects.empty) {
      this.#effects.process(signal, frames);
      sounding = true;
    }
    this.#fader.moveTo(frame, frames);
    if (metered && sounding) this.meter.take(signal, frames, this.#fader, room);
    for (const { cable, beforeFader } of this.#plugs) {
      cable.add(signal, frames, beforeFader ? unity : this.#fader, sounding);
    }
  }

  /** Initializes the signal with the input of a bus, or with silence. Returns whether there was any input. */
  #start(signal: readonly Float64Array[]): boolean {
    const { fed, channels } = this.input;
    for (let c = 0; c < signal.length; c++) {
      if (fed) signal[c].set(channels[c]);
      else signal[c].fill(0);
    }
    return fed;
  }

  #setClips({ clips }: PackedTrack, glide: number): void {
    const { trail } = this.#setting;
    const now = glide > 0 && trail.look(0) ? trail.frame : Number.NaN;
    const known = findSuccessors(this.#players, clips, now);
    const playing = clips.map((group) => {
      const player =
        known.get(group) ??
        new ClipPlayer(this.channels, this.#setting, group.fx ? this.#makeClipEffects() : null);
      player.set(group, glide);
      return player;
    });
    const staying = new Set(playing);
    const leaving = this.#players.filter((player) => !staying.has(player));
    for (const player of leaving) player.leave(glide);
    this.#players = [...playing, ...leaving];
  }

  #makeClipEffects(): MixEffects | null {
    const { effects } = this.#setting;
    if (!effects) return null;
    return this.channels === 6 ? new SurroundEffects(effects) : new EffectChain(effects, 2);
  }

  /** Whether a connection needs latency compensation. Feedback to an earlier bus doesn't, since it is never heard. */
  #counts({ wanted, cable }: Plug): boolean {
    return wanted && cable.to.place > this.input.place;
  }
}
