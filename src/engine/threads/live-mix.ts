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

/** The mix for playback. Its graph and effects can be replaced at any time. The output is always stereo. */
export class LiveMix {
  readonly #store: SourceStore;
  readonly #missing: MixerOptions['missing'];
  readonly #graphs = new GraphReceiver();
  readonly #surround = makeBuffers(6);
  #graph: PackedGraph = { tracks: [], master: {} };
  #effects: EffectHost | null = null;
  #mixer: Mixer;
  #end = Number.POSITIVE_INFINITY;
  /** The tail of the effects after the end, in frames. Null: not computed yet. */
  #ringing: number | null = null;
  #rehearsal: Rehearsal | null = null;
  /** Whether the latest graph was mixed once to warm up. */
  #tried = false;

  /** `missing` is called for audio that is not in the store. */
  constructor(store: SourceStore, missing: MixerOptions['missing']) {
    this.#store = store;
    this.#missing = missing;
    this.#mixer = this.#makeMixer();
  }

  /** The latency of the mix, in frames. */
  get latency(): number {
    return this.#mixer.latency;
  }

  /** The number of frames that were mixed in advance. */
  get ahead(): number {
    return this.#mixer.ahead;
  }

  /** By id. */
  get tracks(): ReadonlyMap<string, TrackMixer> {
    return this.#mixer.tracks;
  }

  /** The frame at which all clips end. */
  get end(): number {
    return this.#end;
  }

  set end(frame: number) {
    this.#end = frame;
    this.#ringing = null;
    this.#mixer.end = frame;
  }

  /** The tail of the effects after the end, in frames. */
  get ringing(): number {
    this.#ringing ??= ringingBehind(this.#graph, this.#end);
    return this.#ringing;
  }

  /** Replaces the effect host and resets the mix. Null: effects are left out. */
  equip(effects: EffectHost | null): void {
    this.#effects = effects;
    this.#rehearsal = new Rehearsal(effects);
    this.#tried = false;
    this.#mixer = this.#makeMixer();
    this.#mixer.set(this.#graph);
    this.#mixer.end = this.#end;
  }

  /** Replaces the graph, with ramps of `glide` frames. 0: at once. */
  follow(change: GraphChange, glide: number): void {
    this.#graph = this.#graphs.follow(change);
    this.#ringing = null;
    this.#tried = false;
    this.#mixer.set(this.#graph, glide);
  }

  /** Clears all state, for playback from another position. */
  restart(): void {
    this.#mixer.restart();
  }

  /** Warms up code and memory while nothing plays, so that playback starts without dropouts. */
  prepare(frame: number): void {
    this.#effects?.warmUp();
    if (this.#rehearsal) {
      if (!this.#rehearsal.goOn()) this.#rehearsal = null;
    } else if (!this.#tried) {
      // The first block of a graph takes ten times as long as the others.
      this.#tried = true;
      this.#mixer.render(frame, automationFrames, []);
      this.#mixer.restart();
    }
  }

  /** Mixes the timeline from `frame` on into silent outputs at `at`. `inRow` contiguous frames are known to follow. */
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
