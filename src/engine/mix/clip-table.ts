import { cosineCurve } from './fade';
import type { Handover, MixClip, MixEnvelopePoint, Ramp } from './graph';

/**
 * Clips as rows of numbers. Tens of thousands of them cross to another thread in no time, and no thread has to look at
 * all of them to find those that sound.
 */
export interface ClipTable {
  /** In order of start. */
  readonly rows: Float64Array;
  readonly sources: readonly string[];
  /** The envelopes of all clips, one after the other. */
  readonly envelopes: Float64Array;
  /** Likewise their ramps, each as its start, its end, where it is silent and at full level, and its curve. */
  readonly ramps: Float64Array;
}

export const emptyTable: ClipTable = {
  rows: new Float64Array(),
  sources: [],
  envelopes: new Float64Array(),
  ramps: new Float64Array(),
};

const fields = 20;
export const rampFields = 5;

/** Leaves out clips that are muted. */
export function packClips(clips: readonly MixClip[]): ClipTable {
  const heard = clips.filter(({ mute }) => !mute).toSorted((a, b) => a.start - b.start);
  const rows = new Float64Array(heard.length * fields);
  const sources = new Map<string, number>();
  const envelopes: number[] = [];
  const keep = (points: readonly MixEnvelopePoint[] = []) => {
    const start = envelopes.length;
    for (const { t, v } of points) envelopes.push(t, v);
    return [start, envelopes.length];
  };
  const ramps: number[] = [];
  const keepRamps = ({ start, length, handover, ramps: others = [] }: MixClip) => {
    const from = ramps.length;
    const all = handover ? [rampOf(handover, start, start + length), ...others] : others;
    for (const ramp of all) ramps.push(ramp.start, ramp.end, ramp.silent, ramp.full, ramp.curve);
    return [from, ramps.length];
  };
  let reach = Number.NEGATIVE_INFINITY;
  heard.forEach((clip, row) => {
    const { source, base = 0, fadeInCurve = 0, fadeOutCurve = 0 } = clip;
    if (!sources.has(source)) sources.set(source, sources.size);
    // Between two samples there is nothing to read.
    const [start, length, offset] = [clip.start, clip.length, clip.offset].map(Math.round);
    reach = Math.max(reach, start + length);
    const place = [start, start + length, reach, sources.get(source)!, offset, base, clip.full ?? length];
    const fades = [clip.fadeIn, fadeInCurve, clip.fadeOut, fadeOutCurve];
    const channels = [clip.channels, clip.mono ? 1 : 0];
    const levels = [clip.gain, ...keep(clip.gainEnv), ...keep(clip.panEnv)];
    rows.set([...place, ...fades, ...channels, ...levels, ...keepRamps(clip)], row * fields);
  });
  return {
    rows,
    sources: [...sources.keys()],
    envelopes: Float64Array.from(envelopes),
    ramps: Float64Array.from(ramps),
  };
}

function rampOf([silent, full]: Handover, start: number, end: number): Ramp {
  return { start, end, silent, full, curve: cosineCurve };
}

/** Looks at one clip of a table after the other, without an object for each. */
export class ClipReader {
  readonly count: number;
  /** Those of all clips. */
  readonly envelopes: Float64Array;
  readonly ramps: Float64Array;
  readonly #rows: Float64Array;
  readonly #sources: readonly string[];
  #at = 0;

  constructor({ rows, sources, envelopes, ramps }: ClipTable) {
    this.count = rows.length / fields;
    this.envelopes = envelopes;
    this.ramps = ramps;
    this.#rows = rows;
    // A list from another thread is of another kind to the compiler.
    this.#sources = [...sources];
  }

  moveTo(row: number): void {
    this.#at = row * fields;
  }

  /** The first row that starts at a frame or behind it. Clips that sound before the frame lie in front of it. */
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

  /** Where the last of the clips ends that start no later than this one. */
  get reach(): number {
    return this.#rows[this.#at + 2];
  }

  get source(): string {
    return this.#sources[this.#rows[this.#at + 3]];
  }

  /** The source frame heard at `start`. */
  get offset(): number {
    return this.#rows[this.#at + 4];
  }

  /** This piece's position in the whole clip, by which fades and envelopes run. */
  get base(): number {
    return this.#rows[this.#at + 5];
  }

  /** Length of the whole clip. */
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

  /** The volume envelope's place among the table's, where it begins and ends. */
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

  /** The place of its ramps among the table's. */
  get rampsFrom(): number {
    return this.#rows[this.#at + 18];
  }

  get rampsTo(): number {
    return this.#rows[this.#at + 19];
  }
}
