import { amplify, processRange } from '../../audio/processing';
import { SampleChannel } from '../../audio/samples';
import { type AudioState, stateLength } from '../../audio/state';
import { startCheckpoints } from '../../core/pacing';
import { dbToGain } from '../../core/ui/decibels';
import { type ClickSearchValues, clickDetectSettings } from '../../effects/clicks';
import { pieceFrames } from '../../effects/pieces';
import type { FrameSpan } from '../../effects/silence';
import { fillContext, type OpArguments } from './ops';
import type { DiagnosticProblem } from './problems';
import { type DiagnosticsJob, withRunner, workThrough } from './runner';

type Samples = Float32Array<ArrayBuffer>;

type RepairOp = 'declick' | 'declip' | 'fill';

export interface RepairOptions<Op extends RepairOp> extends DiagnosticsJob {
  readonly op: Op;
  /** What the op needs beside the samples of a stretch. `places` will be written, counted from its first frame. */
  args(places: readonly FrameSpan[]): Omit<OpArguments<Op>, 'samples'>;
  /** Frames that are written on each side of a problem. */
  readonly pad?: number;
  /** Frames that are read on each side of a problem. */
  readonly context: number;
}

/** Detects the clicks in and around problems once more, and repairs them. */
export function declickProblems(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  values: ClickSearchValues,
  job: DiagnosticsJob = {},
): Promise<AudioState> {
  const settings = clickDetectSettings(values);
  return repairProblems(state, problems, {
    ...job,
    op: 'declick',
    args: () => settings,
    pad: 8,
    context: 2048,
  });
}

/** Rebuilds problems out of what is around them. Clicks were found with so much `oversample`. */
export function fillGaps(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  { oversample, ...job }: DiagnosticsJob & { oversample?: number } = {},
): Promise<AudioState> {
  return repairProblems(state, problems, {
    ...job,
    op: 'fill',
    args: (places) => ({ gaps: places.map(([start, end]) => [start, end - start] as const), oversample }),
    context: fillContext,
  });
}

export interface DeclipValues {
  readonly minRun: number;
  readonly method: number;
  /** In dB. */
  readonly gain: number;
}

/** Restores runs that were cut off at `level`, and then makes room for them: the gain changes all of the range. */
export async function declipProblems(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  { minRun, method, gain }: DeclipValues,
  level: number,
  [start, end]: FrameSpan,
  job: DiagnosticsJob = {},
): Promise<AudioState> {
  const { signal = new AbortController().signal, onProgress = () => {} } = job;
  const share = gain === 0 ? 1 : 0.5;
  const restored = await repairProblems(state, problems, {
    ...job,
    onProgress: (done) => onProgress(done * share),
    op: 'declip',
    args: () => ({ level, minRun, method }),
    context: 1024,
  });
  if (gain === 0) return restored;
  const checkpoint = startCheckpoints(signal, (done) => onProgress(share + done * (1 - share)));
  return processRange(restored, start, end, amplify(dbToGain(gain)), null, checkpoint);
}

/** Replaces the problems and nothing else: every other sample stays as it is. */
export function repairProblems<Op extends RepairOp>(
  state: AudioState,
  problems: readonly DiagnosticProblem[],
  { op, args, ...options }: RepairOptions<Op>,
): Promise<AudioState> {
  const { channels } = state;
  const requests = channels.flatMap((_, channel) => {
    const inChannel = problems.filter((problem) => problem.channels.includes(channel));
    const stretches = findStretches(inChannel, stateLength(state), options);
    return shareOut(stretches).map((share) => ({ channel, stretches: share }));
  });
  return withRunner(options, async (runner) => {
    const written = await workThrough(
      runner,
      requests,
      async ({ channel, stretches }) => {
        const calls = stretches.map(({ from, to, places }) => {
          const inside = places.map(([start, end]) => [start - from, end - from] as const);
          return { ...args(inside), samples: channels[channel].toArray(from, to) } as OpArguments<Op>;
        });
        const made = (await runner.runAll(op, calls)) as Samples[];
        // Copies, so that the rest of a stretch does not stay in memory.
        return stretches.flatMap(({ from, places }, i) =>
          places.map(([start, end]) => ({ start, samples: made[i].slice(start - from, end - from) })),
        );
      },
      options,
    );
    const patches = channels.map((_, c) => written.filter((_, i) => requests[i].channel === c).flat());
    return { ...state, channels: channels.map((channel, c) => patchChannel(channel, patches[c])) };
  });
}

/** A part of a channel with problems so close that each lies in what is read around the next. */
interface Stretch {
  readonly from: number;
  readonly to: number;
  /** What is written, in order and apart from each other. */
  readonly places: readonly FrameSpan[];
}

/** Problems that follow each other without end are parted now and then, so that no stretch holds too much. */
function findStretches(
  problems: readonly DiagnosticProblem[],
  length: number,
  { pad = 0, context }: Pick<RepairOptions<RepairOp>, 'pad' | 'context'>,
): Stretch[] {
  const stretches: { from: number; to: number; places: [start: number, end: number][] }[] = [];
  for (const { start, end } of problems.toSorted((a, b) => a.start - b.start)) {
    const from = Math.max(0, start - context);
    const to = Math.min(length, end + context);
    const place: [number, number] = [Math.max(0, start - pad), Math.min(length, end + pad)];
    const last = stretches.at(-1);
    const before = last?.places.at(-1);
    if (last && before && place[0] <= before[1]) {
      before[1] = Math.max(before[1], place[1]);
      last.to = Math.max(last.to, to);
    } else if (last && from <= last.to && last.to - last.from < pieceFrames) {
      last.places.push(place);
      last.to = to;
    } else {
      stretches.push({ from, to, places: [place] });
    }
  }
  return stretches;
}

/** Short stretches go together, since each request takes a while to get there and back. */
function shareOut(stretches: readonly Stretch[]): Stretch[][] {
  const shares: Stretch[][] = [];
  let frames = Number.POSITIVE_INFINITY;
  for (const stretch of stretches) {
    if (frames > pieceFrames / 8) {
      shares.push([]);
      frames = 0;
    }
    shares.at(-1)!.push(stretch);
    frames += stretch.to - stretch.from;
  }
  return shares;
}

interface Patch {
  readonly start: number;
  readonly samples: Samples;
}

/** Writes new samples in many places at once: one after the other, each would copy the list of all pieces. */
function patchChannel(channel: SampleChannel, patches: readonly Patch[]): SampleChannel {
  if (patches.length === 0) return channel;
  const samples = new Float32Array(patches.reduce((sum, patch) => sum + patch.samples.length, 0));
  let filled = 0;
  for (const patch of patches) {
    samples.set(patch.samples, filled);
    filled += patch.samples.length;
  }
  // They share blocks, so that thousands of clicks do not become thousands of blocks.
  const made = SampleChannel.fromSamples(samples);
  let used = 0;
  let end = 0;
  const pieces = patches.flatMap((patch) => {
    const { length } = patch.samples;
    const parts = [channel.slice(end, patch.start), made.slice(used, used + length)];
    used += length;
    end = patch.start + length;
    return parts.flatMap((part) => part.pieces);
  });
  return new SampleChannel([...pieces, ...channel.slice(end).pieces]);
}
