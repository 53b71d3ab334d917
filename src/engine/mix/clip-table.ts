import { cosineCurve } from './fade';
import type { MixClip, MixEnvelopePoint, OverlapFade, SpliceFade } from './graph';

/**
 * Clips as rows of numbers, so that tens of thousands are quickly sent to another thread, and those at a frame are
 * found by binary search.
 */
export interface ClipTable {
  /** Sorted by start. */
  readonly rows: Float64Array;
  readonly sources: readonly string[];
  /** The envelopes of all clips, concatenated. */
  readonly envelopes: Float64Array;
  /** The overlap fades of all clips, each as `start`, `end`, `silent`, `full` and `curve`. */
  readonly overlapFades: Float64Array;
}

export const emptyTable: ClipTable = {
  rows: new Float64Array(),
  sources: [],
  envelopes: new Float64Array(),
  overlapFades: new Float64Array(),
};

const fields = 20;
export const overlapFadeFields = 5;

/** Packs all clips that are not muted. */
export function packClips(clips: readonly MixClip[]): ClipTable {
  const audible = clips.filter(({ mute }) => !mute).toSorted((a, b) => a.start - b.start);
  const rows = new Float64Array(audible.length * fields);
  const sources = new Map<string, number>();
  const envelopes: number[] = [];
  const addEnvelope = (points: readonly MixEnvelopePoint[] = []) => {
    const start = envelopes.length;
    for (const { t, v } of points) envelopes.push(t, v);
    return [start, envelopes.length];
  };
  const overlapFades: number[] = [];
  const addOverlapFades = ({ start, length, spliceFade, overlapFades: others = [] }: MixClip) => {
    const from = overlapFades.length;
    const all = spliceFade ? [toOverlapFade(spliceFade, start, start + length), ...others] : others;
    for (const ramp of all) overlapFades.push(ramp.start, ramp.end, ramp.silent, ramp.full, ramp.curve);
    return [from, overlapFades.length];
  };
  let latestEnd = Number.NEGATIVE_INFINITY;
  audible.forEach((clip, row) => {
    const { source, base = 0, fadeInCurve = 0, fadeOutCurve = 0 } = clip;
    if (!sources.has(source)) sources.set(source, sources.size);
    // Clips are aligned to whole samples.
    const [start, length, offset] = [clip.start, clip.length, clip.offset].map(Math.round);
    latestEnd = Math.max(latestEnd, start + length);
    const position = [
      start,
      start + length,
      latestEnd,
      sources.get(source)!,
      offset,
      base,
      clip.full ?? length,
    ];
    const fades = [clip.fadeIn, fadeInCurve, clip.fadeOut, fadeOutCurve];
    const channels = [clip.channels, clip.mono ? 1 : 0];
    const levels = [clip.gain, ...addEnvelope(clip.gainEnv), ...addEnvelope(clip.panEnv)];
    rows.set([...position, ...fades, ...channels, ...levels, ...addOverlapFades(clip)], row * fields);
  });
  return {
    rows,
    sources: [...sources.keys()],
    envelopes: Float64Array.from(envelopes),
    overlapFades: Float64Array.from(overlapFades),
  };
}

function toOverlapFade([silent, full]: SpliceFade, start: number, end: number): OverlapFade {
  return { start, end, silent, full, curve: cosineCurve };
}

/** A cursor over the rows of a clip table, which spares an object for each clip. */
export class ClipReader {
  readonly count: number;
  /** The envelopes and overlap fades of all clips. */
  readonly envelopes: Float64Array;
  readonly overlapFades: Float64Array;
  readonly #rows: Float64Array;
  readonly #sources: readonly string[];
  #at = 0;

  constructor({ rows, sources, envelopes, overlapFades }: ClipTable) {
    this.count = rows.length / fields;
    this.envelopes = envelopes;
    this.overlapFades = overlapFades;
    this.#rows = rows;
    // Copied, since the JIT compiler treats arrays from another thread as another type.
    this.#sources = [...sources];
  }

  moveTo(row: number): void {
    this.#at = row * fields;
  }

  /**
   * The first row that starts at a frame or later, by binary search. Clips that sound before the frame are in earlier
   * rows.
   */
  rowFrom(frame: number): number {
    let low = 0;
    let high = this.count;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#rows[middle * fields] < frame) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  get start(): number {
    return this.#rows[this.#at];
  }

  get end(): number {
    return this.#rows[this.#at + 1];
  }

  /** The latest end of this and all earlier rows. */
  get latestEnd(): number {
    return this.#rows[this.#at + 2];
  }

  get source(): string {
    return this.#sources[this.#rows[this.#at + 3]];
  }

  /** The source frame that plays at `start`. */
  get offset(): number {
    return this.#rows[this.#at + 4];
  }

  /** The offset of this piece from the start of the whole clip. Fades and envelopes refer to the whole clip. */
  get base(): number {
    return this.#rows[this.#at + 5];
  }

  /** The length of the whole clip. */
  get full(): number {
    return this.#rows[this.#at + 6];
  }

  get fadeIn(): number {
    return this.#rows[this.#at + 7];
  }

  get fadeInCurve(): number {
    return this.#rows[this.#at + 8];
  }

  get fadeOut(): number {
    return this.#rows[this.#at + 9];
  }

  get fadeOutCurve(): number {
    return this.#rows[this.#at + 10];
  }

  get channels(): number {
    return this.#rows[this.#at + 11];
  }

  get mono(): boolean {
    return this.#rows[this.#at + 12] === 1;
  }

  get gain(): number {
    return this.#rows[this.#at + 13];
  }

  /** The range of the volume envelope in `envelopes`. */
  get volumeFrom(): number {
    return this.#rows[this.#at + 14];
  }

  get volumeTo(): number {
    return this.#rows[this.#at + 15];
  }

  get panFrom(): number {
    return this.#rows[this.#at + 16];
  }

  get panTo(): number {
    return this.#rows[this.#at + 17];
  }

  /** The range of the clip's fades in `overlapFades`. */
  get overlapFadesFrom(): number {
    return this.#rows[this.#at + 18];
  }

  get overlapFadesTo(): number {
    return this.#rows[this.#at + 19];
  }
}
