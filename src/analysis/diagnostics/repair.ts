import { amplify, processRange } from '../../audio/processing';
import { SampleChannel } from '../../audio/samples';
import { type AudioState, stateLength } from '../../audio/state';
import { dbToGain } from '../../core/decibels';
import type { FrameSpan } from '../../core/frame-spans';
import { createCheckpoint } from '../../core/yielder';
import { fillContext } from '../../effects/declick/fill-gap';
import { declipContext, headroomGainDb } from '../../effects/declip/declip-samples';
import type { DetectedRange } from '../../effects/detections';
import { pieceFrames } from '../../effects/pieces';
import { findRepairRanges, type RepairRange } from '../../effects/repair-ranges';
import type { OpArguments } from './ops';
import { type DiagnosticsJob, mapConcurrently, withRunner } from './runner';

type Samples = Float32Array<ArrayBuffer>;

type RepairOp = 'declick' | 'declip' | 'fill';

export interface RepairOptions<Op extends RepairOp> extends DiagnosticsJob {
  readonly op: Op;
  /** Returns the further arguments of the op. The problems are relative to its samples. */
  args(problems: readonly DetectedRange[]): Omit<OpArguments<Op>, 'samples'>;
  /** Whether the op gets the samples of all channels, one after the other. Default: only those of a single channel. */
  readonly allChannels?: boolean;
  /** Frames that are read on each side of a problem. */
  readonly context: number;
}

/** Repairs clicks that were detected with this `oversample`. Those that may be onsets stay unchanged. */
export function declickProblems(
  state: AudioState,
  problems: readonly DetectedRange[],
  { oversample, ...job }: DiagnosticsJob & { oversample: number },
): Promise<AudioState> {
  const channelCount = state.channels.length;
  return repairProblems(state, problems, {
    ...job,
    op: 'declick',
    args: (clicks) => ({ clicks, channelCount, oversample }),
    allChannels: true,
    context: fillContext,
  });
}

/** Interpolates problems from their surroundings. */
export function fillGaps(
  state: AudioState,
  problems: readonly DetectedRange[],
  job: DiagnosticsJob = {},
): Promise<AudioState> {
  return repairProblems(state, problems, {
    ...job,
    op: 'fill',
    args: (gaps) => ({ gaps: gaps.map(({ start, end }) => [start, end - start] as const) }),
    context: fillContext,
  });
}

export interface DeclipValues {
  readonly minRun: number;
  readonly method: number;
  /** In dB. */
  readonly gain: number;
}

/**
 * Restores runs that were clipped at `level`, and lowers the whole range to make headroom for them. Returns the gain of
 * the range in dB as `change`. `previousChange` is the sum of earlier ones.
 */
export async function declipProblems(
  state: AudioState,
  problems: readonly DetectedRange[],
  { minRun, method, gain }: DeclipValues,
  level: number,
  [start, end]: FrameSpan,
  { previousChange = 0, ...job }: DiagnosticsJob & { previousChange?: number } = {},
): Promise<{ state: AudioState; change: number }> {
  const { signal = new AbortController().signal, onProgress = () => {} } = job;
  const share = gain === 0 ? 1 : 0.5;
  const restored = await repairProblems(state, problems, {
    ...job,
    onProgress: (done) => onProgress(done * share),
    op: 'declip',
    args: () => ({ level, minRun, method }),
    context: declipContext,
  });
  const change = Math.min(
    0,
    headroomGainDb(gain, findPeak(restored, problems) / dbToGain(previousChange)) - previousChange,
  );
  if (change === 0) return { state: restored, change };
  const checkpoint = createCheckpoint(signal, (done) => onProgress(share + done * (1 - share)));
  return {
    state: await processRange(restored, start, end, amplify(dbToGain(change)), null, checkpoint),
    change,
  };
}

function findPeak({ channels }: AudioState, problems: readonly DetectedRange[]): number {
  let peak = 0;
  for (const problem of problems) {
    for (const c of problem.channels) {
      for (const sample of channels[c].toArray(problem.start, problem.end)) {
        peak = Math.max(peak, Math.abs(sample));
      }
    }
  }
  return peak;
}

/** Repairs problems, and leaves every other sample as it is. */
export function repairProblems<Op extends RepairOp>(
  state: AudioState,
  problems: readonly DetectedRange[],
  { op, args, allChannels = false, ...options }: RepairOptions<Op>,
): Promise<AudioState> {
  const { channels } = state;
  const all = [...channels.keys()];
  const groups = allChannels ? [all] : all.map((channel) => [channel]);
  const requests = groups.flatMap((group) => {
    const inGroup = problems.filter((problem) => problem.channels.some((channel) => group.includes(channel)));
    const ranges = findRepairRanges(inGroup, stateLength(state), options.context);
    return groupRanges(ranges).map((share) => ({ group, ranges: share }));
  });
  return withRunner(options, async (runner) => {
    const repairs = await mapConcurrently(
      runner,
      requests,
      async ({ group, ranges }) => {
        const calls = ranges.map(({ from, to, problems }) => {
          const relative = problems.map((problem) => ({
            ...problem,
            start: problem.start - from,
            end: problem.end - from,
          }));
          const samples = new Float32Array(group.length * (to - from));
          for (const [i, channel] of group.entries()) {
            channels[channel].read(from, samples.subarray(i * (to - from), (i + 1) * (to - from)));
          }
          return { ...args(relative), samples } as OpArguments<Op>;
        });
        const repaired = (await runner.runAll(op, calls)) as Samples[];
        return group.map((channel, i) => {
          const patches = ranges.flatMap(({ from, to, spans }, s) => {
            const first = i * (to - from) - from;
            // Copies, so that the rest of a range does not stay in memory.
            return spans.map(([start, end]) => ({
              start,
              samples: repaired[s].slice(first + start, first + end),
            }));
          });
          return { channel, patches };
        });
      },
      options,
    );
    const patchesOf = (channel: number) =>
      repairs.flat().flatMap((made) => (made.channel === channel ? made.patches : []));
    return { ...state, channels: channels.map((channel, c) => patchChannel(channel, patchesOf(c))) };
  });
}

/** Batches short ranges, since each request has an overhead. */
function groupRanges(ranges: readonly RepairRange[]): RepairRange[][] {
  const groups: RepairRange[][] = [];
  let frames = Number.POSITIVE_INFINITY;
  for (const range of ranges) {
    if (frames > pieceFrames / 8) {
      groups.push([]);
      frames = 0;
    }
    groups.at(-1)!.push(range);
    frames += range.to - range.from;
  }
  return groups;
}

interface Patch {
  readonly start: number;
  readonly samples: Samples;
}

/** Applies all patches at once: one after the other, each would copy the list of all pieces. */
function patchChannel(channel: SampleChannel, patches: readonly Patch[]): SampleChannel {
  if (patches.length === 0) return channel;
  const samples = new Float32Array(patches.reduce((sum, patch) => sum + patch.samples.length, 0));
  let filled = 0;
  for (const patch of patches) {
    samples.set(patch.samples, filled);
    filled += patch.samples.length;
  }
  // All patches share a block. Otherwise thousands of clicks would make thousands of blocks.
  const replacement = SampleChannel.fromSamples(samples);
  let used = 0;
  let end = 0;
  const pieces = patches.flatMap((patch) => {
    const { length } = patch.samples;
    const parts = [channel.slice(end, patch.start), replacement.slice(used, used + length)];
    used += length;
    end = patch.start + length;
    return parts.flatMap((part) => part.pieces);
  });
  return new SampleChannel([...pieces, ...channel.slice(end).pieces]);
}
