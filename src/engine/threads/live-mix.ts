import type { EffectHost } from '../mix/effect-host';
import { automationFrames } from '../mix/fader';
import { type GraphChange, GraphReceiver } from '../mix/graph-changes';
import { Mixer, type MixerOptions } from '../mix/mixer';
import type { PackedGraph } from '../mix/packed-graph';
import { foldToStereo } from '../mix/patch';
import { ringingBehind } from '../mix/ringing';
import type { SourceStore } from '../mix/source-store';
import { makeBuffers } from '../mix/sum';
import type { TrackMixer } from '../mix/track-mixer';
import { Rehearsal } from './rehearsal';

/** The mix that is played: one graph after the other with its effects, in stereo whatever the graph has. */
export class LiveMix {
  readonly #store: SourceStore;
  readonly #missing: MixerOptions['missing'];
  readonly #graphs = new GraphReceiver();
  readonly #surround = makeBuffers(6);
  #graph: PackedGraph = { tracks: [], master: {} };
  #effects: EffectHost | null = null;
  #mixer: Mixer;
  #end = Number.POSITIVE_INFINITY;
  /** For how many frames effects ring on behind the end. Null: nobody has asked yet. */
  #ringing: number | null = null;
  #rehearsal: Rehearsal | null = null;
  /** Whether a piece of the graph has been mixed since it came. */
  #tried = false;

  /** `missing` is told what the store lacks. */
  constructor(store: SourceStore, missing: MixerOptions['missing']) {
    this.#store = store;
    this.#missing = missing;
    this.#mixer = this.#makeMixer();
  }

  /** By how many frames it lags behind the frames that it is asked for. */
  get latency(): number {
    return this.#mixer.latency;
  }

  /** How many frames it has mixed that nobody has asked for yet. */
  get ahead(): number {
    return this.#mixer.ahead;
  }

  /** By id. */
  get tracks(): ReadonlyMap<string, TrackMixer> {
    return this.#mixer.tracks;
  }

  /** Clips are heard up to this frame. */
  get end(): number {
    return this.#end;
  }

  set end(frame: number) {
    this.#end = frame;
    this.#ringing = null;
    this.#mixer.end = frame;
  }

  /** For how many frames effects ring on behind the end. */
  get ringing(): number {
    this.#ringing ??= ringingBehind(this.#graph, this.#end);
    return this.#ringing;
  }

  /** Begins anew with other effects, or without any. */
  equip(effects: EffectHost | null): void {
    this.#effects = effects;
    this.#rehearsal = new Rehearsal(effects);
    this.#tried = false;
    this.#mixer = this.#makeMixer();
    this.#mixer.set(this.#graph);
    this.#mixer.end = this.#end;
  }

  /** Goes on with another graph. Changes take so many frames, or none. */
  follow(change: GraphChange, glide: number): void {
    this.#graph = this.#graphs.follow(change);
    this.#ringing = null;
    this.#tried = false;
    this.#mixer.set(this.#graph, glide);
  }

  /** Starts over from silence, for playback at another place. */
  restart(): void {
    this.#mixer.restart();
  }

  /** Uses the time while nothing plays, so that what plays next comes in time. */
  prepare(frame: number): void {
    this.#effects?.warmUp();
    if (this.#rehearsal) {
      if (!this.#rehearsal.goOn()) this.#rehearsal = null;
    } else if (!this.#tried) {
      // The first piece of a graph takes ten times as long as the others.
      this.#tried = true;
      this.#mixer.render(frame, automationFrames, []);
      this.#mixer.restart();
    }
  }

  /** Writes the timeline from `frame` on into silent outputs at `at`. `inRow` frames are sure to follow. */
  render(frame: number, frames: number, outputs: readonly Float32Array[], at: number, inRow: number): void {
    if (this.#mixer.channels === 2) {
      this.#mixer.render(frame, frames, outputs, at, inRow);
      return;
    }
    this.#mixer.render(frame, frames, this.#surround, 0, inRow);
    for (const { from, to, gain } of foldToStereo) {
      if (to >= outputs.length) continue;
      const output = outputs[to];
      const mixed = this.#surround[from];
      for (let i = 0; i < frames; i++) output[at + i] += mixed[i] * gain;
    }
  }

  /** The live values of its effects, by the key of their entry. */
  readouts(): [key: string, values: Float32Array<ArrayBuffer>][] {
    return this.#effects?.readouts() ?? [];
  }

  #makeMixer(): Mixer {
    return new Mixer(this.#store, { effects: this.#effects, metered: true, missing: this.#missing });
  }
}
