/*
 * Turns drawn points into one gain per frame, and multiplies the selected channels by it in place.
 * The points are converted to frame positions once; the resulting sampler then computes the gains
 * for each piece that is read. All channels of a piece share these gains.
 */
import { cubicAt, monotoneTangents } from '../filter-design';
import type { RangePoint } from '../params';
import { readPieces } from '../pieces';
import type { EffectJob } from '../range-job';

/** Multiplies a range by a drawn envelope. */
export async function applyEnvelope(
  job: EffectJob<{ readonly envelope: readonly RangePoint[]; readonly curve: number }>,
): Promise<void> {
  const { channels, length, values, onProgress } = job;
  const selected = channels.filter((channel) => channel.selected);
  const gains = sampleEnvelope(values.envelope, length, values.curve === 1);
  for await (const { from, to, samples } of readPieces(selected, length)) {
    const gain = gains(from, to);
    for (const [c, piece] of samples.entries()) {
      for (let i = 0; i < piece.length; i++) piece[i] *= gain[i];
      selected[c].transfer(piece);
    }
    onProgress(to / length);
  }
}

/**
 * Returns a function that samples an envelope of `length` frames from one frame up to another. The value jumps between
 * points at the same time. Smooth curves use monotone cubic interpolation.
 */
export function sampleEnvelope(
  envelope: readonly RangePoint[],
  length: number,
  smooth: boolean,
): (from: number, to: number) => Float32Array {
  const spanning = [...envelope];
  // Holds the first and last values out to both ends, so even a single point yields a segment. An
  // empty envelope throws here.
  if (spanning[0].t > 0) spanning.unshift({ ...spanning[0], t: 0 });
  if (spanning[spanning.length - 1].t < 1) spanning.push({ ...spanning[spanning.length - 1], t: 1 });
  // The last frame lies exactly at t = 1: of 5 frames, t = 0.25 is frame 1.
  const points = spanning.map(({ t, v }) => ({ x: t * Math.max(1, length - 1), y: v }));
  const tangents = smooth && points.length > 2 ? monotoneTangents(points) : null;
  return (from, to) => {
    const values = new Float32Array(to - from);
    let next = 1;
    for (let i = from; i < to; i++) {
      // Being strict, this keeps the earlier value on the frame of a jump: with x = 0, 2, 2, 4,
      // frame 2 ends the first segment and frame 3 uses the last.
      while (next < points.length - 1 && points[next].x < i) next++;
      const left = points[next - 1];
      const right = points[next];
      // Happens for a jump at frame 0, where interpolation would divide by zero.
      if (right.x <= left.x) values[i - from] = right.y;
      else if (tangents) values[i - from] = cubicAt(left, right, tangents[next - 1], tangents[next], i);
      else values[i - from] = left.y + ((right.y - left.y) * (i - left.x)) / (right.x - left.x);
    }
    return values;
  };
}
