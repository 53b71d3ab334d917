import type { RangeChannel, RangeJob } from '../range-job';

/** The frames from `from` up to, but not including, `to`. */
export interface ProcessedPart {
  readonly from: number;
  readonly to: number;
}

/** Additional audio on each side of a part, beyond the crossfades, that a process needs as context. */
const contextSeconds = 0.15;
/** The length of the crossfades between original and processed audio. */
const fadeSeconds = 0.03;
/** The range after a part in which the best position for the second crossfade is searched. */
const searchSeconds = 0.1;
const searchSteps = 40;

/**
 * Processes parts of a range, and keeps the rest bit for bit. The process must not change the length. `run` gets a
 * separate range for each part, which begins at frame `start` of the whole one.
 */
export async function processParts(
  job: RangeJob,
  parts: readonly ProcessedPart[],
  run: (part: RangeJob, start: number) => Promise<void>,
): Promise<void> {
  const { channels, length, rate } = job;
  const fade = Math.round(fadeSeconds * rate);
  const search = Math.round(searchSeconds * rate);
  const context = Math.round(contextSeconds * rate);
  let kept = 0;
  for (const { from, to } of mergeNear(parts, 2 * (fade + search))) {
    const head = Math.min(fade, from);
    const tail = Math.min(fade + search, length - to);
    const start = Math.max(0, from - head - context);
    const end = Math.min(length, to + tail + context);
    for (const channel of channels) channel.keep(kept, from - head);
    const pieces = await Promise.all(
      channels.map(async (channel) => {
        const [oldHead, oldTail] = [await channel.read(from - head, from), await channel.read(to, to + tail)];
        return new CrossfadedChannel(channel, start, { from, to }, oldHead, oldTail);
      }),
    );
    const onProgress = (fraction: number) => job.onProgress((start + fraction * (end - start)) / length);
    await run({ ...job, channels: pieces, length: end - start, onProgress }, start);
    crossfadeBack(pieces, fade);
    kept = to + tail;
  }
  for (const channel of channels) channel.keep(kept, length);
  job.onProgress(1);
}

function mergeNear(parts: readonly ProcessedPart[], minDistance: number): ProcessedPart[] {
  const joined: ProcessedPart[] = [];
  for (const part of parts) {
    const last = joined.at(-1);
    if (last && part.from - last.to < minDistance)
      joined[joined.length - 1] = { from: last.from, to: part.to };
    else joined.push(part);
  }
  return joined;
}

/** Receives the processed audio of a part with its margins, and crossfades from the original audio before the part. */
class CrossfadedChannel implements RangeChannel {
  readonly selected: boolean;
  readonly newTail: Float32Array<ArrayBuffer>;
  readonly #newHead: Float32Array<ArrayBuffer>;
  #at: number;

  constructor(
    readonly target: RangeChannel,
    readonly start: number,
    readonly part: ProcessedPart,
    readonly oldHead: Float32Array,
    readonly oldTail: Float32Array,
  ) {
    this.selected = target.selected;
    this.#at = start;
    this.#newHead = new Float32Array(oldHead.length);
    this.newTail = new Float32Array(oldTail.length);
  }

  read(from: number, to: number, used?: Float32Array<ArrayBuffer>): Promise<Float32Array<ArrayBuffer>> {
    return this.target.read(this.start + from, this.start + to, used);
  }

  write(samples: Float32Array): void {
    const { from, to } = this.part;
    const first = this.#at;
    this.#at += samples.length;
    const between = (low: number, high: number) =>
      samples.subarray(Math.max(0, low - first), Math.max(0, high - first));
    const headStart = from - this.oldHead.length;
    this.#newHead.set(
      between(headStart, from),
      Math.min(this.oldHead.length, Math.max(0, first - headStart)),
    );
    if (first < from && this.#at >= from) this.target.write(crossfade([this.oldHead], [this.#newHead])[0]);
    this.target.write(between(from, to));
    const tail = between(to, to + this.oldTail.length);
    this.newTail.set(tail, Math.min(this.oldTail.length, Math.max(0, first - to)));
  }

  transfer(samples: Float32Array<ArrayBuffer>): void {
    this.write(samples);
  }

  keep(): void {
    throw new Error('A processed part cannot keep original audio.');
  }
}

/**
 * Crossfades back to the original audio after a part, at the position with the highest correlation, since processing
 * changes the phases of tones.
 */
function crossfadeBack(channels: readonly CrossfadedChannel[], fade: number): void {
  const maxOffset = Math.max(0, channels[0].oldTail.length - fade);
  const fadeAt = (samples: Float32Array, offset: number) => samples.subarray(offset, offset + fade);
  const offsets = Array.from({ length: searchSteps + 1 }, (_, i) =>
    Math.round((i / searchSteps) * maxOffset),
  );
  const correlations = offsets.map((offset) =>
    jointCorrelationOf(
      channels.map(({ newTail }) => fadeAt(newTail, offset)),
      channels.map(({ oldTail }) => fadeAt(oldTail, offset)),
    ),
  );
  const offset = offsets[correlations.indexOf(Math.max(...correlations))];
  const faded = crossfade(
    channels.map(({ newTail }) => fadeAt(newTail, offset)),
    channels.map(({ oldTail }) => fadeAt(oldTail, offset)),
  );
  channels.forEach(({ target, newTail, oldTail }, c) => {
    target.write(newTail.subarray(0, offset));
    target.write(faded[c]);
    target.write(oldTail.subarray(offset + fade));
  });
}

/** The normalized correlation over all channels, from -1 to 1. */
function jointCorrelationOf(first: readonly Float32Array[], second: readonly Float32Array[]): number {
  let [common, firstPower, secondPower] = [0, 0, 0];
  first.forEach((samples, c) => {
    samples.forEach((sample, i) => {
      common += sample * second[c][i];
      firstPower += sample * sample;
      secondPower += second[c][i] ** 2;
    });
  });
  return common / (Math.sqrt(firstPower * secondPower) || 1);
}

/**
 * A crossfade between correlated signals. The lower their correlation, the more gain compensates the loss of level in
 * its middle.
 */
function crossfade(first: readonly Float32Array[], second: readonly Float32Array[]): Float32Array[] {
  const correlation = Math.max(-0.5, jointCorrelationOf(first, second));
  return first.map((samples, c) =>
    samples.map((sample, i) => {
      const share = (i + 0.5) / samples.length;
      const level = Math.sqrt(share ** 2 + (1 - share) ** 2 + 2 * share * (1 - share) * correlation);
      return ((1 - share) * sample + share * second[c][i]) / level;
    }),
  );
}
