import type { ClipContext } from './clip-mixer';
import { ClipPlayer } from './clip-player';
import { Connection } from './connection';
import { EffectChain } from './effect-chain';
import type { EffectHost } from './effect-host';
import { Fader, type Gains } from './fader';
import { findSuccessors } from './find-successors';
import { LinearRamp } from './linear-ramp';
import { Meter } from './meter';
import type { MixMatrix } from './mix-matrix';
import { type PackedGraph, type PackedTrack, preRollOfChain } from './packed-graph';
import type { PositionHistory } from './position-history';
import { type ChainInMix, inputOfClip, inputOfTrack } from './pre-roll';
import { applyGain, narrowStereo } from './signal';
import { makeBuffers, Sum } from './sum';
import { type MixEffects, makeMixEffects, SurroundEffects } from './surround-effects';

/** The dependencies that all tracks of a mix share. */
export interface MixContext extends ClipContext {
  readonly history: PositionHistory;
  /** Null: effects are left out. */
  readonly effects: EffectHost | null;
}

/** A destination of a track: its output, or a send before or after the fader. */
export interface Destination {
  readonly to: Sum;
  readonly matrix: MixMatrix;
  readonly preFader?: boolean;
}

interface TrackOutput {
  readonly connection: Connection;
  readonly preFader: boolean;
  /** False: it fades out. */
  isConnected: boolean;
}

const unity: Gains = { left: 1, right: 1, leftStep: 0, rightStep: 0 };
const stereoScratch = makeBuffers(2);
const surroundScratch = makeBuffers(6);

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
  readonly #context: MixContext;
  readonly #fader: Fader;
  readonly #effects: MixEffects | null;
  #players: readonly ClipPlayer[] = [];
  readonly #mono = new LinearRamp(0);
  readonly #polarity = new LinearRamp(1);
  #outputs: TrackOutput[] = [];

  constructor({ bus }: PackedTrack, channels: number, context: MixContext) {
    this.channels = channels;
    this.isBus = Boolean(bus);
    this.input = new Sum(channels);
    this.#context = context;
    this.#fader = new Fader(context.history);
    this.#effects = context.effects && makeMixEffects(context.effects, channels);
  }

  /**
   * Applies changes of the track, with ramps of `rampFrames`. Returns the number of frames until the output of a new
   * track is valid.
   */
  set(track: PackedTrack, rampFrames: number): number {
    // A new track fades in by its connections, so nothing else needs a ramp.
    const changeRampFrames = this.track ? rampFrames : 0;
    this.#mono.set(track.mono && this.channels === 2 ? 1 : 0, changeRampFrames);
    this.#effects?.set(track, changeRampFrames);
    // The input of new effects fades in before that: a delay would repeat an abrupt beginning as a click.
    const fadeInFrames = !this.track && this.#effects && !this.#effects.empty ? rampFrames : 0;
    if (fadeInFrames > 0) this.#polarity.set(0);
    this.#polarity.set(track.invert ? -1 : 1, fadeInFrames || changeRampFrames);
    if (track.clips !== this.track?.clips) this.#setClips(track, changeRampFrames);
    this.track = track;
    return this.latency + fadeInFrames;
  }

  /**
   * Connects the track to its destinations, the output first, and fades out all other connections, after `wait` frames.
   */
  connect(destinations: readonly Destination[], rampFrames: number, wait = 0): void {
    // In a 5.1 destination, the surround panner replaces the pan.
    const panned = this.channels === 2 && destinations[0]?.to.channels.length === 2;
    if (this.track && destinations.length > 0) {
      const { gain, pan, volumeEnv, panEnv } = this.track;
      const panLaw = panned ? this.#context.panLaw : undefined;
      this.#fader.set({ gain, pan, volumeEnv, panEnv, panLaw }, this.#outputs.length > 0 ? rampFrames : 0);
    }
    const before = new Set(this.#outputs);
    for (const { to, matrix, preFader = false } of destinations) {
      let output = [...before].find(
        ({ connection, ...kept }) => connection.to === to && kept.preFader === preFader,
      );
      if (output) before.delete(output);
      else this.#outputs.push((output = { connection: new Connection(to), preFader, isConnected: true }));
      output.isConnected = true;
      output.connection.set(matrix, rampFrames, wait);
    }
    for (const output of before) {
      output.isConnected = false;
      output.connection.set([], rampFrames, wait);
    }
  }

  /** The latency of its effects, in frames. */
  get latency(): number {
    return this.#effects?.latency ?? 0;
  }

  /** Whether it has no connections: it is new, or it was removed and has faded out. */
  get isDisconnected(): boolean {
    return this.#outputs.length === 0;
  }

  free(): void {
    this.#effects?.free();
    for (const { effects } of this.#players) effects?.free();
  }

  /** Clears all state and ends all ramps. */
  restart(): void {
    this.#effects?.restart();
    for (const player of this.#players) player.restart();
    for (const { connection } of this.#outputs) connection.restart();
    this.#mono.finish();
    this.#polarity.finish();
    this.#fader.finish();
    this.continueChanges();
  }

  /** Its effect chain and those of its clips, as far as they need a pre-roll for playback from a frame. */
  chainsWithPreRoll(from: number, graph: PackedGraph): ChainInMix[] {
    const surround = this.channels === 6;
    const chains: ChainInMix[] = [];
    for (const { group, effects } of this.#players) {
      const length = preRollOfChain(group.fx);
      // A clip that was cut may have a pre-roll of its own.
      const hasPreRoll = group.start >= from && group.audibleStart - group.start >= length;
      if (effects && length > 0 && !hasPreRoll)
        chains.push({ effects, fx: group.fx!, input: inputOfClip(group, surround) });
    }
    if (this.#effects && this.track && preRollOfChain(this.track.fx) > 0)
      chains.push({
        effects: this.#effects,
        fx: this.track.fx!,
        input: inputOfTrack(this.track, surround, graph),
      });
    return chains;
  }

  /** Continues pending changes. Returns whether more remain. */
  continueChanges(): boolean {
    let hasPendingChanges = this.#effects?.continueChanges() ?? false;
    for (const player of this.#players) if (player.continueChanges()) hasPendingChanges = true;
    if (this.#players.some(({ isFinished }) => isFinished)) {
      for (const { isFinished, effects } of this.#players) if (isFinished) effects?.free();
      this.#players = this.#players.filter(({ isFinished }) => !isFinished);
    }
    for (const { connection } of this.#outputs) if (connection.continueChanges()) hasPendingChanges = true;
    const isUsed = ({ isConnected, connection }: TrackOutput) => isConnected || !connection.idle;
    if (!this.#outputs.every(isUsed)) this.#outputs = this.#outputs.filter(isUsed);
    return hasPendingChanges;
  }

  /** The first pass of latency compensation: reports the lowest possible latency to all destinations. */
  reportLatency(): void {
    let { minLatency } = this.input;
    for (const { latency } of this.#players) minLatency = Math.max(minLatency, latency);
    minLatency += this.#effects?.latency ?? 0;
    for (const output of this.#outputs) {
      const { to } = output.connection;
      if (this.#needsCompensation(output)) to.minLatency = Math.max(to.minLatency, minLatency);
    }
  }

  /** The second pass of latency compensation: delays early signals, so that all inputs of a sum are aligned. */
  compensateLatency(rampFrames: number): void {
    let latency = Number.POSITIVE_INFINITY;
    for (const output of this.#outputs) {
      if (this.#needsCompensation(output)) latency = Math.min(latency, output.connection.to.latency);
    }
    if (latency === Number.POSITIVE_INFINITY) return;
    for (const output of this.#outputs) {
      const { connection } = output;
      if (this.#needsCompensation(output)) connection.delay(connection.to.latency - latency, rampFrames);
    }
    this.#fader.latency = latency;
    this.input.latency = latency - (this.#effects?.latency ?? 0);
    for (const player of this.#players) player.delay(this.input.latency, rampFrames);
  }

  /** Mixes the latest block, which begins at `frame`. */
  render(frame: number, frames: number, metered: boolean): void {
    const buffers = this.#context.effects?.signalBuffers;
    const signal = buffers?.track(this.channels) ?? (this.channels === 6 ? surroundScratch : stereoScratch);
    let hasSound = this.#readInput(signal);
    for (const player of this.#players) if (player.add(signal, frames)) hasSound = true;
    this.#mono.advance(frames);
    this.#polarity.advance(frames);
    if (!this.#mono.isConstantAt(0)) {
      narrowStereo(signal[0], signal[1], frames, this.#mono.level, this.#mono.step);
    }
    if (!this.#polarity.isConstantAt(1)) {
      for (const channel of signal) applyGain(channel, frames, this.#polarity.level, this.#polarity.step);
    }
    if (this.#effects && !this.#effects.empty) {
      this.#effects.process(signal, frames);
      hasSound = true;
    }
    this.#fader.moveTo(frame, frames);
    if (metered && hasSound) this.meter.measure(signal, frames, this.#fader, buffers);
    for (const { connection, preFader } of this.#outputs) {
      connection.add(signal, frames, preFader ? unity : this.#fader, hasSound);
    }
  }

  /** Initializes the signal with the input of a bus, or with silence. Returns whether there was any input. */
  #readInput(signal: readonly Float64Array[]): boolean {
    const { hasInput, channels } = this.input;
    for (let c = 0; c < signal.length; c++) {
      if (hasInput) signal[c].set(channels[c]);
      else signal[c].fill(0);
    }
    return hasInput;
  }

  #setClips({ clips }: PackedTrack, rampFrames: number): void {
    const { history } = this.#context;
    const now = rampFrames > 0 && history.find(0) ? history.frame : Number.NaN;
    const known = findSuccessors(this.#players, clips, now);
    const playing = clips.map((group) => {
      const player =
        known.get(group) ??
        new ClipPlayer(this.channels, this.#context, group.fx ? this.#makeClipEffects() : null);
      player.set(group, rampFrames);
      return player;
    });
    const staying = new Set(playing);
    const removed = this.#players.filter((player) => !staying.has(player));
    for (const player of removed) player.fadeOut(rampFrames);
    this.#players = [...playing, ...removed];
  }

  #makeClipEffects(): MixEffects | null {
    const { effects } = this.#context;
    if (!effects) return null;
    return this.channels === 6 ? new SurroundEffects(effects) : new EffectChain(effects, 2);
  }

  /**
   * Whether a connection needs latency compensation. Feedback to an earlier bus doesn't, since it is always inaudible.
   */
  #needsCompensation({ isConnected, connection }: TrackOutput): boolean {
    return isConnected && connection.to.order > this.input.order;
  }
}
