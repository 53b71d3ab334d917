import { columnPeaks, type PeakBudget } from '../../audio/peaks';
import { dbToGain } from '../../core/decibels';
import type { SessionDocument } from '../../session/document';
import { clipEnd } from '../../session/queries';
import type { Clip } from '../../session/records';

/** The amplitude drawn for the repetitions of a looped clip. */
const loopAmplitude = 0.1;

interface ClipPeaks {
  readonly framesPerColumn: number;
  readonly source: unknown;
  readonly values: Float32Array;
}

/**
 * Computes the waveform of the whole session for the overview. The peaks are cached per clip, so an edit recomputes
 * only the clips that it changes.
 */
export class SessionOverview {
  readonly #doc: SessionDocument;
  readonly #clips = new WeakMap<Clip, ClipPeaks>();

  constructor(doc: SessionDocument) {
    this.#doc = doc;
  }

  /** Returns the minimum and maximum per column. NaN: no clip. */
  read(columns: number, frames: number, budget: PeakBudget): Float32Array[] {
    const { state, pool } = this.#doc;
    const framesPerColumn = frames / columns;
    const all = new Float32Array(columns * 2).fill(Number.NaN);
    for (const clip of state.clips) {
      const source = pool.get(clip.sourceId)?.channels;
      if (clip.mute || !source?.length) continue;
      const first = Math.max(0, Math.floor(clip.start / framesPerColumn));
      const values = this.#peaksOf(clip, source, framesPerColumn, first, columns, budget);
      for (let i = 0; i < values.length; i += 2) {
        const at = first * 2 + i;
        if (Number.isNaN(values[i])) continue;
        if (!(all[at] <= values[i])) all[at] = values[i];
        if (!(all[at + 1] >= values[i + 1])) all[at + 1] = values[i + 1];
      }
    }
    return [all];
  }

  #peaksOf(
    clip: Clip,
    source: NonNullable<ReturnType<SessionDocument['pool']['get']>>['channels'],
    framesPerColumn: number,
    first: number,
    columns: number,
    budget: PeakBudget,
  ): Float32Array {
    const cached = this.#clips.get(clip);
    if (cached?.framesPerColumn === framesPerColumn && cached.source === source) return cached.values;
    const count = Math.min(columns, Math.ceil(clipEnd(clip) / framesPerColumn)) - first;
    const [channel] = source;
    const offset = clip.offset + Math.max(0, first * framesPerColumn - clip.start);
    const start = clip.loop ? offset % channel.length : offset;
    const values = columnPeaks(channel, start, framesPerColumn, Math.max(0, count), undefined, budget);
    const gain = dbToGain(clip.gain);
    for (let i = 0; i < values.length; i += 2) {
      const isLoop = clip.loop && Number.isNaN(values[i]);
      values[i] = isLoop ? -loopAmplitude : values[i] * gain;
      values[i + 1] = isLoop ? loopAmplitude : values[i + 1] * gain;
    }
    if (!budget.exceeded) this.#clips.set(clip, { framesPerColumn, source, values });
    return values;
  }
}
