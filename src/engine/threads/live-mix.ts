import type { EffectHost } from '../mix/effect-host';
import { automationFrames } from '../mix/fader';
import { type GraphChange, GraphReceiver } from '../mix/graph-changes';
import { stereoDownmix } from '../mix/mix-matrix';
import { Mixer, type MixerOptions } from '../mix/mixer';
import type { PackedGraph } from '../mix/packed-graph';
import type { SourceStore } from '../mix/source-store';
import { makeBuffers } from '../mix/sum';
import { tailAfter } from '../mix/tail-length';
import type { TrackMixer } from '../mix/track-mixer';
import { JitWarmUp } from './jit-warm-up';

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
  #tail: number | null = null;
  #jitWarmUp: JitWarmUp | null = null;
  /** Whether the latest graph was mixed once to warm up. */
  #isWarm = false;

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
  get framesAhead(): number {
    return this.#mixer.framesAhead;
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
    this.#tail = null;
    this.#mixer.end = frame;
  }

  /** The tail of the effects after the end, in frames. */
  get tail(): number {
    this.#tail ??= tailAfter(this.#graph, this.#end);
    return this.#tail;
  }

  /** Replaces the effect host and resets the mix. Null: effects are left out. */
  setEffects(effects: EffectHost | null): void {
    this.#effects = effects;
    this.#jitWarmUp = new JitWarmUp(effects);
    this.#isWarm = false;
    this.#mixer = this.#makeMixer();
    this.#mixer.set(this.#graph);
    this.#mixer.end = this.#end;
  }

  /** Replaces the graph, with ramps of `rampFrames`. 0: at once. */
  setGraph(change: GraphChange, rampFrames: number): void {
    this.#graph = this.#graphs.apply(change);
    this.#tail = null;
    this.#isWarm = false;
    this.#mixer.set(this.#graph, rampFrames);
  }

  /** Clears all state, for playback from another position. */
  restart(): void {
    this.#mixer.restart();
  }

  /** Returns the number of frames before `from` for which `advancePreRolls` has to be called before playback. */
  preparePreRolls(from: number): number {
    return this.#mixer.preparePreRolls(from);
  }

  advancePreRolls(frame: number): void {
    this.#mixer.advancePreRolls(frame);
  }

  /** Warms up code and memory while nothing plays, so that playback starts without dropouts. */
  warmUp(frame: number): void {
    this.#effects?.preFaultMemory();
    if (this.#jitWarmUp) {
      if (!this.#jitWarmUp.step()) this.#jitWarmUp = null;
    } else if (!this.#isWarm) {
      // The first block of a graph takes ten times as long as the others.
      this.#isWarm = true;
      this.#mixer.render(frame, automationFrames, []);
      this.#mixer.restart();
    }
  }

  /**
   * Mixes the timeline from `frame` on into silent outputs at `at`. At least `contiguous` frames follow on the
   * timeline.
   */
  render(
    frame: number,
    frames: number,
    outputs: readonly Float32Array[],
    at: number,
    contiguous: number,
  ): void {
    if (this.#mixer.channels === 2) {
      this.#mixer.render(frame, frames, outputs, at, contiguous);
      return;
    }
    this.#mixer.render(frame, frames, this.#surround, 0, contiguous);
    for (const { from, to, gain } of stereoDownmix) {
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
