import { convertChannelCount } from '../../audio/channels';
import {
  type ChannelMask,
  cropToRange,
  deleteRange,
  enabledChannels,
  insertSilence,
  silenceRange,
} from '../../audio/edits';
import { highestPeak } from '../../audio/peaks';
import { amplify, fade, invert, type Process, processRange, reverse } from '../../audio/processing';
import type { AudioState } from '../../audio/state';
import { dbToGain } from '../../core/decibels';
import type { Checkpoint } from '../../core/yielder';

type Arguments = Readonly<Record<string, unknown>>;

export interface BatchEdit {
  readonly state: AudioState;
  /** The range for the next step. Default: the range of this one. */
  readonly range?: readonly [start: number, end: number];
}

export interface BatchWork {
  readonly state: AudioState;
  readonly args: Arguments;
  readonly start: number;
  readonly end: number;
  readonly mask: ChannelMask;
  readonly checkpoint: Checkpoint;
}

export interface BatchCommand {
  /** Whether it does nothing without a selection. Default: it then works on the whole file. */
  readonly needsSelection?: boolean;
  /** Whether it inserts at the start of the selection, and replaces nothing. */
  readonly inserts?: boolean;
  /** Runs the command on a file that is not open. Undefined: only possible in the editor. */
  run?(work: BatchWork): Promise<BatchEdit>;
}

const process =
  (make: (args: Arguments) => Process): BatchCommand['run'] =>
  async ({ state, args, start, end, mask, checkpoint }) => ({
    state: await processRange(state, start, end, make(args), mask, checkpoint),
  });

const convert =
  (count: number, canConvert: (channels: number) => boolean): BatchCommand['run'] =>
  async ({ state, checkpoint }) => ({
    state: canConvert(state.channels.length) ? await convertChannelCount(state, count, checkpoint) : state,
  });

/**
 * The editor commands that favorites may contain. They run no others, since favorites can also come from settings
 * files.
 */
export const batchCommands: ReadonlyMap<string, BatchCommand> = new Map(
  Object.entries<BatchCommand>({
    'fx.fadeIn': { run: process(({ curve }) => fade('in', Number(curve ?? 0))) },
    'fx.fadeOut': { run: process(({ curve }) => fade('out', Number(curve ?? 0))) },
    'fx.normalizePeak': {
      async run({ state, args, start, end, mask, checkpoint }) {
        const peak = highestPeak(enabledChannels(state, mask), start, end);
        const gain = dbToGain(Number(args.peak ?? -0.1)) / peak;
        return {
          state: peak > 0 ? await processRange(state, start, end, amplify(gain), mask, checkpoint) : state,
        };
      },
    },
    'fx.invert': { run: process(() => invert) },
    'fx.reverse': { run: process(() => reverse) },
    'fx.silence': {
      needsSelection: true,
      run: async ({ state, start, end, mask }) => ({ state: silenceRange(state, start, end, mask) }),
    },
    'fx.toMono': { run: convert(1, (channels) => channels > 1) },
    'fx.toStereo': { run: convert(2, (channels) => channels === 1) },
    'edit.delete': {
      needsSelection: true,
      run: async ({ state, start, end, mask }) => ({
        state: deleteRange(state, start, end, mask),
        range: [start, start],
      }),
    },
    'edit.crop': {
      needsSelection: true,
      run: async ({ state, start, end }) => ({
        state: cropToRange(state, start, end),
        range: [0, end - start],
      }),
    },
    'edit.insertSilence': {
      inserts: true,
      async run({ state, args, start }) {
        const frames = Math.max(0, Math.round((Number(args.seconds) || 0) * state.sampleRate));
        return { state: insertSilence(state, start, frames), range: [start, start + frames] };
      },
    },
    'fx.autoHeal': { needsSelection: true },
  }),
);
