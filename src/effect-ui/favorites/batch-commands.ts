import { convertChannelCount } from '../../audio/channels';
import { cropToRange, deleteRange, insertSilence, silenceRange } from '../../audio/edits';
import { highestPeak } from '../../audio/peaks';
import { amplify, fade, invert, type Process, processRange, reverse } from '../../audio/processing';
import type { AudioState } from '../../audio/state';
import type { Checkpoint } from '../../core/pacing';

type Arguments = Readonly<Record<string, unknown>>;

export interface BatchEdit {
  readonly state: AudioState;
  /** What the next step works on. Absent: what this one did. */
  readonly range?: readonly [start: number, end: number];
}

export interface BatchCommand {
  /** Does nothing without a selection. Absent: it then works on the whole file. */
  readonly needsSelection?: boolean;
  /** Works where the selection begins, and replaces none of it. */
  readonly inserts?: boolean;
  /** Performs the command on a file that is not open. Absent: it can only be recorded. */
  run?(state: AudioState, args: Arguments, start: number, end: number, pause: Checkpoint): Promise<BatchEdit>;
}

const process =
  (make: (args: Arguments) => Process): BatchCommand['run'] =>
  async (state, args, start, end, pause) => ({
    state: await processRange(state, start, end, make(args), null, pause),
  });

const convert =
  (count: number, suits: (channels: number) => boolean): BatchCommand['run'] =>
  async (state, _args, _start, _end, pause) => ({
    state: suits(state.channels.length) ? await convertChannelCount(state, count, pause) : state,
  });

/** The editor's commands that favorites can hold. They run no others, wherever they come from. */
export const batchCommands: ReadonlyMap<string, BatchCommand> = new Map(
  Object.entries<BatchCommand>({
    'fx.fadeIn': { run: process(({ curve }) => fade('in', Number(curve ?? 0))) },
    'fx.fadeOut': { run: process(({ curve }) => fade('out', Number(curve ?? 0))) },
    'fx.normalizePeak': {
      async run(state, { peak: target }, start, end, pause) {
        const peak = highestPeak(state.channels, start, end);
        const gain = 10 ** (Number(target ?? -0.1) / 20) / peak;
        return {
          state: peak > 0 ? await processRange(state, start, end, amplify(gain), null, pause) : state,
        };
      },
    },
    'fx.invert': { run: process(() => invert) },
    'fx.reverse': { run: process(() => reverse) },
    'fx.silence': {
      needsSelection: true,
      run: async (state, _, start, end) => ({ state: silenceRange(state, start, end) }),
    },
    'fx.toMono': { run: convert(1, (channels) => channels > 1) },
    'fx.toStereo': { run: convert(2, (channels) => channels === 1) },
    'edit.delete': {
      needsSelection: true,
      run: async (state, _, start, end) => ({ state: deleteRange(state, start, end), range: [start, start] }),
    },
    'edit.crop': {
      needsSelection: true,
      run: async (state, _, start, end) => ({
        state: cropToRange(state, start, end),
        range: [0, end - start],
      }),
    },
    'edit.insertSilence': {
      inserts: true,
      async run(state, { seconds }, start) {
        const frames = Math.max(0, Math.round((Number(seconds) || 0) * state.sampleRate));
        return { state: insertSilence(state, start, frames), range: [start, start + frames] };
      },
    },
    'fx.autoHeal': { needsSelection: true },
  }),
);
