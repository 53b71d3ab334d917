import { ClipReader, type ClipTable, overlapFadeFields } from './clip-table';
import { envelopeAt } from './envelope';
import { fadeCurve } from './fade';
import { automationFrames, automationOffset, type Gains } from './fader';
import { clipMatrix, type MixMatrix } from './mix-matrix';
import { panGain } from './pan';
import type { PositionHistory } from './position-history';
import { addFadedSamples, addSamples } from './signal';
import type { SourceStore } from './source-store';
import { sourceChunkFrames } from './sources';

/** The dependencies that all clips of a mix share. */
export interface ClipContext {
  readonly store: SourceStore;
  /** Called when a clip's audio is not in the store, with the source, the frame in it and the frame on the timeline. */
  readonly missing?: (source: string, sourceFrame: number, frame: number) => void;
  /** From `panExponent`. */
  readonly panLaw: number;
  readonly history: PositionHistory;
}

const fades = new Float64Array(automationFrames);
const gains: Gains = { left: 0, right: 0, leftStep: 0, rightStep: 0 };

/** Mixes the clips of a table into a signal of 2 or 6 channels. */
export class ClipMixer {
  readonly #clip: ClipReader;
  readonly #channels: number;
  readonly #context: ClipContext;
  /** A cache, by the channels of the clip and whether it is mono. */
  readonly #matrices: MixMatrix[] = [];

  constructor(table: ClipTable, channels: number, context: ClipContext) {
    this.#clip = new ClipReader(table);
    this.#channels = channels;
    this.#context = context;
  }

  /** Mixes the timeline from `frame` on into `signal` at `at`. */
  add(signal: readonly Float64Array[], at: number, frame: number, frames: number): void {
    const framesInInterval = automationFrames - automationOffset(frame);
    if (frames > framesInInterval && this.#clip.envelopes.length > 0) {
      this.add(signal, at, frame, framesInInterval);
      this.add(signal, at + framesInInterval, frame + framesInInterval, frames - framesInInterval);
      return;
    }
    const clip = this.#clip;
    for (let row = clip.rowFrom(frame + frames) - 1; row >= 0; row--) {
      clip.moveTo(row);
      if (clip.latestEnd <= frame) break;
      if (clip.end > frame) this.#addClip(signal, at, frame, frames);
    }
  }

  #addClip(signal: readonly Float64Array[], at: number, frame: number, frames: number): void {
    const clip = this.#clip;
    const { store, missing } = this.#context;
    const { start, offset, source } = clip;
    const first = Math.max(frame, start);
    const last = Math.min(frame + frames, clip.end);
    const cacheKey = 2 * clip.channels + (clip.mono ? 1 : 0);
    const matrix = (this.#matrices[cacheKey] ??= clipMatrix(clip, this.#channels));
    const hasFade = this.#computeFades(first, last - first);
    this.#updateGains(first);
    for (let now = first; now < last; ) {
      const sourceFrame = offset + now - start;
      const index = Math.floor(sourceFrame / sourceChunkFrames);
      const chunkOffset = sourceFrame - index * sourceChunkFrames;
      const run = Math.min(last - now, sourceChunkFrames - chunkOffset);
      const chunk = store.get(source, index);
      if (!chunk) missing?.(source, sourceFrame, now);
      for (let p = 0; chunk && p < matrix.length; p++) {
        const { from, to, gain } = matrix[p];
        const samples = chunk[from];
        if (!samples) continue;
        const available = Math.max(0, Math.min(run, samples.length - chunkOffset));
        const step = gain * (to === 1 ? gains.rightStep : gains.leftStep);
        const level = gain * (to === 1 ? gains.right : gains.left) + step * (now - first);
        const target = at + now - frame;
        if (hasFade)
          addFadedSamples(
            signal[to],
            target,
            samples,
            chunkOffset,
            available,
            level,
            step,
            fades,
            now - first,
          );
        else addSamples(signal[to], target, samples, chunkOffset, available, level, step);
      }
      now += run;
    }
  }

  /** Computes the gains at a frame, and their slopes until the next multiple of `automationFrames`. */
  #updateGains(frame: number): void {
    const { gain, start, base, volumeFrom, volumeTo, panFrom, panTo } = this.#clip;
    gains.left = gain;
    gains.right = gain;
    gains.leftStep = 0;
    gains.rightStep = 0;
    if (volumeTo === volumeFrom && panTo === panFrom) return;
    const intervalStart = frame - automationOffset(frame);
    const position = intervalStart - start + base;
    const passed = frame - intervalStart;
    const left = this.#gainAt(position, 1);
    const right = this.#gainAt(position, -1);
    gains.leftStep = (this.#gainAt(position + automationFrames, 1) - left) / automationFrames;
    gains.rightStep = (this.#gainAt(position + automationFrames, -1) - right) / automationFrames;
    gains.left = left + gains.leftStep * passed;
    gains.right = right + gains.rightStep * passed;
  }

  /** The gain of one side at a position in the whole clip. `side` is 1 for left, -1 for right. */
  #gainAt(position: number, side: number): number {
    const { gain, envelopes, volumeFrom, volumeTo, panFrom, panTo } = this.#clip;
    const level = gain * envelopeAt(envelopes, position, 1, volumeFrom, volumeTo);
    if (this.#channels !== 2 || panTo === panFrom) return level;
    const { panLaw } = this.#context;
    const pan = envelopeAt(envelopes, position, 0, panFrom, panTo);
    // Normalized: a clip that is panned to the centre keeps its level, whatever the pan law.
    return (level * panGain(side * pan, panLaw)) / panGain(0, panLaw);
  }

  /** Computes the fade gains of some frames into `fades`. Returns false if no fade applies there. */
  #computeFades(first: number, frames: number): boolean {
    const { start, base, fadeIn, fadeOut, full } = this.#clip;
    const position = first - start + base;
    const isAtFullLevel = position >= fadeIn && full - (position + frames - 1) >= fadeOut;
    if (isAtFullLevel && !this.#hasOverlapFade(first, frames)) return false;
    const { fadeInCurve, fadeOutCurve, overlapFades, overlapFadesFrom, overlapFadesTo } = this.#clip;
    for (let i = 0; i < frames; i++) {
      const passed = position + i;
      const left = full - passed;
      const fadeInGain = passed < fadeIn ? fadeCurve(passed / fadeIn, fadeInCurve) : 1;
      fades[i] = left < fadeOut ? fadeInGain * fadeCurve(left / fadeOut, fadeOutCurve) : fadeInGain;
    }
    for (let at = overlapFadesFrom; at < overlapFadesTo; at += overlapFadeFields) {
      const [silentAt, fullAt, curve] = [overlapFades[at + 2], overlapFades[at + 3], overlapFades[at + 4]];
      const last = Math.min(frames, overlapFades[at + 1] - first);
      for (let i = Math.max(0, overlapFades[at] - first); i < last; i++) {
        fades[i] *= fadeCurve((first + i - silentAt) / (fullAt - silentAt), curve);
      }
    }
    return true;
  }

  #hasOverlapFade(first: number, frames: number): boolean {
    const { overlapFades, overlapFadesFrom, overlapFadesTo } = this.#clip;
    for (let at = overlapFadesFrom; at < overlapFadesTo; at += overlapFadeFields) {
      if (overlapFades[at] < first + frames && overlapFades[at + 1] > first) return true;
    }
    return false;
  }
}
