import { channelGroups } from '../channel-groups';
import { easedPoints } from '../envelope-points';
import type { RangePoint } from '../params';
import { readPieces } from '../pieces';
import { bendPoints, pitchRatio } from '../pitch';
import type { EffectJob, RangeJob } from '../range-job';
import { type ProcessedPart, processParts } from './process-parts';

/** The settings of the DSP module's time and pitch engine. */
export interface TimePitchSettings {
  /** 0: music. 1: speech. 2: varispeed, which changes both. */
  readonly mode: number;
  /** 0 to 2, for varispeed 2 to 32. */
  readonly precision?: number;
  /** The ratio of the new duration to the original one. */
  readonly stretch?: number;
  /** The ratio of the new frequency to the original one. */
  readonly pitch?: number;
  /** The sum of 1 to keep both channels in phase and 2 to preserve formants. */
  readonly flags?: number;
  /** Breakpoints of the pitch ratio, interpolated linearly: pairs of an input frame and a ratio. */
  readonly curve?: readonly number[];
}

/** The frames that the engine processes at a time. */
const pushFrames = 65536;

/** Streams a range through the engine. All channels get the same length. */
export async function runTimePitch(job: RangeJob, settings: TimePitchSettings): Promise<void> {
  const { channels, length, rate, dsp, onProgress } = job;
  const { mode, precision = 1, stretch = 1, pitch = 1, flags = 0, curve } = settings;
  const signals = channelGroups(channels).filter((signal) => signal.some(({ selected }) => selected));
  for (const [index, signal] of signals.entries()) {
    const engine = dsp.x.tp_new(mode, signal.length, rate, precision, stretch, pitch, flags);
    if (!engine) throw new Error('The time and pitch engine cannot start.');
    if (curve) {
      const points = dsp.copyIn(curve);
      dsp.x.tp_curve(engine, points.ptr, points.n);
      points.free();
    }
    const pullOutput = () => {
      const ready = dsp.x.tp_available(engine);
      if (ready === 0) return;
      const output = dsp.floats(signal.length * ready);
      const frames = dsp.x.tp_pull(engine, output.ptr, ready);
      signal.forEach((channel, c) => channel.write(output.view().subarray(c * ready, c * ready + frames)));
      output.free();
    };
    const input = dsp.floats(signal.length * pushFrames);
    for await (const { from, to, samples } of readPieces(signal, length, pushFrames)) {
      const frames = to - from;
      samples.forEach((piece, c) => input.view().set(piece, c * frames));
      dsp.x.tp_push(engine, input.ptr, frames);
      pullOutput();
      onProgress((index + (0.98 * to) / length) / signals.length);
    }
    input.free();
    dsp.x.tp_finish(engine);
    pullOutput();
    dsp.x.tp_free(engine);
    onProgress((index + 1) / signals.length);
  }
}

interface PitchOptions {
  readonly precision: number;
  readonly lockChannels: boolean;
  readonly formants: boolean;
}

export function stretchAndPitch(
  job: EffectJob<
    PitchOptions & {
      readonly algorithm: number;
      readonly stretch: number;
      readonly semitones: number;
      readonly cents: number;
    }
  >,
): Promise<void> {
  const { algorithm, semitones, cents, precision } = job.values;
  const stretch = job.values.stretch / 100;
  if (algorithm === 2) return runTimePitch(job, { mode: 2, pitch: 1 / stretch });
  const pitch = pitchRatio(semitones, cents);
  return runTimePitch(job, { mode: algorithm, precision, stretch, pitch, flags: flagsOf(job.values) });
}

/** The precision of the varispeed engine for each quality. */
const tapePrecisions = [2, 4, 8, 12, 16, 32];

export function bendPitch(
  job: EffectJob<
    Parameters<typeof bendPoints>[0] & {
      readonly spline: boolean;
      readonly quality: number;
    }
  >,
): Promise<void> {
  const { spline, quality } = job.values;
  const curve = envelopeCurve(bendPoints(job.values), job.length, pitchRatio, spline);
  return runTimePitch(job, { mode: 2, precision: tapePrecisions[quality], curve });
}

export function correctPitch(
  job: EffectJob<PitchOptions & { readonly envelope: readonly RangePoint[]; readonly spline: boolean }>,
): Promise<void> {
  const { envelope, spline, precision } = job.values;
  const curve = envelopeCurve(envelope, job.length, (cents) => pitchRatio(0, cents), spline);
  return processParts(job, correctedParts(curve, job.length), (part, start) =>
    runTimePitch(part, {
      mode: 0,
      precision,
      flags: flagsOf(job.values),
      curve: curve.map((value, i) => (i % 2 === 0 ? value - start : value)),
    }),
  );
}

/** Finds the parts of a range in which a curve of frames and ratios changes the pitch. */
function correctedParts(curve: readonly number[], length: number): ProcessedPart[] {
  const points = Array.from({ length: curve.length / 2 }, (_, i) => ({
    at: Math.round(curve[2 * i]),
    ratio: curve[2 * i + 1],
  }));
  const ends = [{ at: 0, ratio: points[0].ratio }, ...points, { at: length, ratio: points.at(-1)!.ratio }];
  return ends.slice(1).flatMap((end, i) => {
    const isUnshifted = ends[i].ratio === 1 && end.ratio === 1;
    return isUnshifted || end.at <= ends[i].at ? [] : [{ from: ends[i].at, to: end.at }];
  });
}

/**
 * Converts a drawn envelope to breakpoints for the engine. In 64 bits, since 32 could round the end of a long range to
 * beyond its last frame.
 */
export function envelopeCurve(
  envelope: readonly RangePoint[],
  frames: number,
  toRatio: (value: number) => number,
  spline: boolean,
): number[] {
  const points = spline ? easedPoints(envelope) : envelope;
  return points.flatMap(({ t, v }) => [t * frames, toRatio(v)]);
}

function flagsOf({ lockChannels, formants }: PitchOptions): number {
  return (lockChannels ? 1 : 0) + (formants ? 2 : 0);
}
