import { fadeCurve } from './fade';
import { automationFrames, type Gains } from './fader';
import type { MixGraph } from './graph';
import {
  type ClipGroup,
  type Faders,
  type Feed,
  type Meter,
  type MixPlan,
  type PlannedClip,
  type PlannedTrack,
  type PlanOptions,
  planMix,
} from './plan';
import { addMetered, addRamped, addShaped, foldToMono, type Samples, scaleRamped } from './signal';
import type { SourceStore } from './source-store';
import { sourceChunkFrames } from './sources';
import { makeBuffers } from './sum';

type Signal = readonly Float64Array[];

export interface MixerOptions extends PlanOptions {
  /** Told when a clip's audio is not in the store: the source, the frame in it, the frame on the timeline. */
  missing?(source: string, sourceFrame: number, frame: number): void;
}

/**
 * Renders one graph, for playback and offline alike, and allocates nothing while it does. A track's signal
 * runs from its clips with their effects through mono, invert, the track's effects, the pre-fader sends and
 * the fader to its meter, the post-fader sends and its output.
 */
export class Mixer {
  /** 2, or 6 for a surround graph. */
  readonly channels: number;
  /** By track id; empty unless the options ask for them. */
  readonly meters: ReadonlyMap<string, Meter>;
  readonly faders: Faders;
  readonly #plan: MixPlan;
  readonly #store: SourceStore;
  readonly #missing: MixerOptions['missing'];
  readonly #stereo = makeBuffers(2);
  readonly #six = makeBuffers(6);
  readonly #clip = makeBuffers(2);
  readonly #fades = new Float64Array(automationFrames);

  constructor(graph: MixGraph, store: SourceStore, options: MixerOptions = {}) {
    const plan = planMix(graph, options);
    this.#plan = plan;
    this.#store = store;
    this.#missing = options.missing;
    this.channels = plan.master.channels.length;
    this.meters = new Map(plan.tracks.flatMap(({ id, meter }) => (meter ? [[id, meter]] : [])));
    this.faders = new Map([
      [null, plan.masterFader],
      ...plan.tracks.map(({ id, fader }) => [id, fader] as const),
    ]);
  }

  /** Writes the timeline from frame `from` on into `outputs`, beginning at index `at`. */
  render(from: number, frames: number, outputs: readonly Samples[], at = 0): void {
    const { channels } = this.#plan.master;
    for (let done = 0; done < frames; ) {
      const frame = from + done;
      const piece = Math.min(frames - done, automationFrames - (frame % automationFrames));
      this.#renderPiece(frame, piece);
      for (let c = 0; c < outputs.length; c++) {
        const mixed = channels[c];
        const output = outputs[c];
        for (let i = 0; i < piece; i++) output[at + done + i] = mixed[i];
      }
      done += piece;
    }
  }

  #renderPiece(frame: number, frames: number): void {
    const { tracks, buses, master, masterEffects, masterFader, masterMono } = this.#plan;
    for (const bus of buses) bus.clear();
    master.clear();
    for (const track of tracks) this.#renderTrack(track, frame, frames);
    masterEffects?.process(master.channels, frames);
    masterFader.moveTo(frame);
    for (const channel of master.channels) {
      scaleRamped(channel, frames, masterFader.left, masterFader.leftStep);
    }
    if (masterMono) foldToMono(master.channels[0], master.channels[1], frames);
  }

  #renderTrack(track: PlannedTrack, frame: number, frames: number): void {
    const signal = track.channels === 6 ? this.#six : this.#stereo;
    let sounding = this.#startTrack(track, signal);
    for (const group of track.groups) {
      if (group.start >= frame + frames || group.end <= frame) continue;
      this.#addGroup(group, frame, frames, signal);
      sounding = true;
    }
    if (sounding && track.mono) foldToMono(signal[0], signal[1], frames);
    if (sounding && track.invert) for (const channel of signal) scaleRamped(channel, frames, -1, 0);
    if (track.effects) {
      track.effects.process(signal, frames);
      sounding = true;
    }
    if (!sounding) return;
    const { fader } = track;
    fader.moveTo(frame);
    for (const feed of track.beforeFader) addFeed(feed, signal, frames, unity, null);
    for (const feed of track.afterFader) addFeed(feed, signal, frames, fader, null);
    addFeed(track.output, signal, frames, fader, track.meter);
  }

  /** Begins with what feeds the track when it is a bus, else with silence. */
  #startTrack({ input }: PlannedTrack, signal: Signal): boolean {
    for (let c = 0; c < signal.length; c++) {
      if (input?.fed) signal[c].set(input.channels[c]);
      else signal[c].fill(0);
    }
    return input?.fed ?? false;
  }

  #addGroup({ clips, effects, end }: ClipGroup, frame: number, frames: number, signal: Signal): void {
    const target = effects ? this.#clip : signal;
    if (effects) for (const channel of target) channel.fill(0);
    for (const clip of clips) {
      if (clip.start < frame + frames && clip.end > frame) this.#addClip(clip, frame, frames, target);
    }
    if (!effects) return;
    const ringing = Math.min(frames, end - frame);
    effects.process(target, ringing);
    for (let c = 0; c < target.length; c++) addRamped(signal[c], 0, target[c], 0, ringing, 1, 0);
  }

  #addClip(clip: PlannedClip, frame: number, frames: number, target: Signal): void {
    const first = Math.max(frame, clip.start);
    const last = Math.min(frame + frames, clip.end);
    const { fader, patch } = clip;
    const fading = this.#shapeFades(clip, first, last - first);
    fader.moveTo(first);
    for (let at = first; at < last; ) {
      const sourceFrame = clip.offset + at - clip.start;
      const index = Math.floor(sourceFrame / sourceChunkFrames);
      const place = sourceFrame - index * sourceChunkFrames;
      const run = Math.min(last - at, sourceChunkFrames - place);
      const chunk = this.#store.get(clip.source, index);
      if (!chunk) this.#missing?.(clip.source, sourceFrame, at);
      for (let p = 0; chunk && p < patch.length; p++) {
        const { from, to, gain } = patch[p];
        const source = chunk[from];
        if (!source) continue;
        const there = Math.max(0, Math.min(run, source.length - place));
        const step = gain * (to === 1 ? fader.rightStep : fader.leftStep);
        const level = gain * (to === 1 ? fader.right : fader.left) + step * (at - first);
        if (fading) {
          addShaped(target[to], at - frame, source, place, there, level, step, this.#fades, at - first);
        } else addRamped(target[to], at - frame, source, place, there, level, step);
      }
      at += run;
    }
  }

  /** Works out the fades over a stretch of the clip. False when it lies outside of both. */
  #shapeFades(clip: PlannedClip, first: number, frames: number): boolean {
    const { fadeIn, fadeInCurve, fadeOut, fadeOutCurve, full } = clip;
    const position = first - clip.start + clip.base;
    if (position >= fadeIn && full - (position + frames - 1) >= fadeOut) return false;
    for (let i = 0; i < frames; i++) {
      const passed = position + i;
      const left = full - passed;
      const risen = passed < fadeIn ? fadeCurve(passed / fadeIn, fadeInCurve) : 1;
      this.#fades[i] = left < fadeOut ? risen * fadeCurve(left / fadeOut, fadeOutCurve) : risen;
    }
    return true;
  }
}

const unity: Gains = { left: 1, right: 1, leftStep: 0, rightStep: 0 };

function addFeed(
  { to, patch }: Feed,
  signal: Signal,
  frames: number,
  gains: Gains,
  meter: Meter | null,
): void {
  to.fed = true;
  for (const { from, to: channel, gain } of patch) {
    const level = gain * (from === 1 ? gains.right : gains.left);
    const step = gain * (from === 1 ? gains.rightStep : gains.leftStep);
    const known = meter ? Math.min(meter.left, meter.right) * Math.abs(gain) : Number.POSITIVE_INFINITY;
    const peak = addMetered(to.channels[channel], signal[from], frames, level, step, known);
    if (meter && peak > known) raiseMeter(meter, from, peak / Math.abs(gain));
  }
}

/** The left meter shows L and Ls, the right one R and Rs, and both show C and LFE. */
function raiseMeter(meter: Meter, channel: number, peak: number): void {
  if (channel !== 1 && channel !== 5 && peak > meter.left) meter.left = peak;
  if (channel !== 0 && channel !== 4 && peak > meter.right) meter.right = peak;
}
