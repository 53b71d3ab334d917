import { type FrameSpan, gapsBetween } from '../../core/frame-spans';
import type { ChainEntry } from './chain';
import { automationFrames } from './fader';
import {
  audibleSpans,
  type ClipGroup,
  effectsOf,
  nextClipFrame,
  type PackedGraph,
  type PackedTrack,
  preRollDistance,
  preRollOfChain,
  preRollPause,
} from './packed-graph';
import type { Samples } from './signal';
import { makeBuffers } from './sum';
import type { MixEffects } from './surround-effects';

/** An effect chain, the settings of its effects, and the mix that it processes. */
export interface ChainInMix {
  readonly effects: MixEffects;
  readonly fx: readonly ChainEntry[];
  readonly input: PackedGraph;
}

/** The part of the mixer that a pre-roll uses. */
interface InputMixer {
  set(graph: PackedGraph): void;
  render(from: number, frames: number, outputs: readonly Samples[]): void;
}

/** Scratch buffers by number of channels. */
const scratchBuffers = new Map([2, 6].map((channels) => [channels, makeBuffers(channels)]));

/**
 * The pre-roll of an effect chain. Effects that estimate the noise floor need one, or they leave loud noise in the first
 * second. The chain processes the beginning of its input before that is audible, and then silence, in which the estimate
 * persists. Its other effects are reset.
 */
export class PreRoll {
  /** The frame of the timeline at which it has to begin. Infinity: the chain has no input. */
  readonly start: number;
  readonly #effects: MixEffects;
  readonly #input: PackedGraph;
  readonly #makeMixer: () => InputMixer;
  #mixer: InputMixer | null = null;
  readonly #signal: readonly Float64Array[];
  /** The length without the pause. */
  readonly #length: number;
  /** The length of the pause, in which the effects still output audio of the pre-roll. */
  readonly #pause: number;
  /**
   * The frames of the timeline from which pieces of audio are read, without the gaps between clips: estimates would
   * follow these down to silence. If there are too few, they are repeated.
   */
  readonly #pieces: number[] = [];
  /** The number of frames that were processed. */
  #done = 0;

  /** For playback from frame `from`. */
  constructor({ effects, fx, input }: ChainInMix, from: number, makeMixer: () => InputMixer) {
    const length = preRollOfChain(fx);
    const groups = input.tracks.flatMap(({ clips }) => clips);
    const audibleStart = (group: ClipGroup) => Math.max(nextClipFrame(group, from), group.audibleStart);
    const audioStart = Math.min(...groups.map(audibleStart));
    const window: FrameSpan = [audioStart, audioStart + length];
    const isNeeded = (group: ClipGroup) => audibleStart(group) < window[1];
    const tracks = input.tracks.map((track) => ({ ...track, clips: track.clips.filter(isNeeded) }));
    const gaps = gapsBetween(
      groups.flatMap((group) => audibleSpans(group, ...window)),
      window,
    );
    for (const [start, end] of gapsBetween(gaps, window))
      for (let frame = start; frame < end; frame += automationFrames) this.#pieces.push(frame);
    this.#pause = Math.max(preRollPause, effects.latency);
    const clipsStart = Math.min(...groups.map((group) => nextClipFrame(group, from)));
    this.start = clipsStart - preRollDistance(length, this.#pause);
    this.#effects = effects;
    this.#input = { ...input, tracks };
    this.#makeMixer = makeMixer;
    this.#signal = scratchBuffers.get(input.surround ? 6 : 2)!;
    this.#length = length;
    // Effects take too long to start during playback.
    if (effectsOf(this.#input).length > 0) this.#startMixer();
    effects.beginPreRoll();
  }

  /** Processes a piece if one is due at a frame of the timeline. Returns whether the pre-roll is over. */
  advance(frame: number): boolean {
    if (frame < this.start) return false;
    // After a jump or an edit, the clips may have begun already.
    if (!this.#effects.isInPreRoll) return true;
    const hadAudio = this.#done < this.#length;
    if (hadAudio) this.#readInput(this.#pieces[(this.#done / automationFrames) % this.#pieces.length]);
    else for (const channel of this.#signal) channel.fill(0);
    this.#effects.process(this.#signal, automationFrames, true);
    this.#done += automationFrames;
    if (hadAudio && this.#done >= this.#length) this.#effects.pausePreRoll();
    if (this.#done < this.#length + this.#pause) return false;
    this.#effects.endPreRoll();
    return true;
  }

  free(): void {
    this.#mixer?.set({ tracks: [], master: {} });
  }

  #readInput(frame: number): void {
    const mixer = this.#mixer ?? this.#startMixer();
    mixer.render(frame, automationFrames, this.#signal);
  }

  #startMixer(): InputMixer {
    this.#mixer = this.#makeMixer();
    this.#mixer.set(this.#input);
    return this.#mixer;
  }
}

/** The input of the effects of a clip. */
export function inputOfClip(group: ClipGroup, surround: boolean): PackedGraph {
  const clips = [{ ...group, id: null, fx: undefined }];
  return { tracks: [{ id: 'input', gain: 1, pan: 0, six: surround, clips }], master: {}, surround };
}

/** The input of the effects of a track: its clips, or for a bus, the tracks whose output it mixes. */
export function inputOfTrack(track: PackedTrack, surround: boolean, graph: PackedGraph): PackedGraph {
  if (track.bus) return { ...graph, tracks: tracksInto(track.id, graph.tracks), master: {}, surround };
  const { id, clips, mono, invert } = track;
  return { tracks: [{ id, gain: 1, pan: 0, six: surround, mono, invert, clips }], master: {}, surround };
}

/** The tracks whose output reaches a bus, also through others. They feed the master in its place. */
function tracksInto(bus: string, tracks: readonly PackedTrack[]): PackedTrack[] {
  // A breadth-first search: the loop also visits what it adds.
  const feeding = new Set([bus]);
  for (const target of feeding) {
    for (const { id, output } of tracks) if (output === target) feeding.add(id);
  }
  return tracks
    .filter(({ id }) => id !== bus && feeding.has(id))
    .map((track) => (track.output === bus ? { ...track, output: undefined } : track));
}
