import { UserError } from '../core/command';
import type { EditPlacement } from '../core/documents/timeline-document';
import { runInSlices } from '../core/ui/progress';
import type { Checkpoint } from '../core/yielder';
import type { AudioDocument } from './audio-document';
import type { ChannelMask } from './edits';
import { crossfadeEditBoundaries, type Process, processRange } from './processing';
import { type AudioState, stateLength } from './state';

/**
 * Applies an asynchronous edit as one undo step. If the document has changed meanwhile, for example by a recording, it
 * throws instead of overwriting that. Resolves to false when the user cancels.
 */
export async function applyLongEdit(
  document: AudioDocument,
  label: string,
  edit: (state: AudioState, checkpoint: Checkpoint) => Promise<AudioState>,
  placement?: EditPlacement,
): Promise<boolean> {
  const { state } = document;
  const edited = await runInSlices(label, (checkpoint) => edit(state, checkpoint));
  return edited ? document.applyIfUnchanged(state, label, edited, placement) : false;
}

/** A range that was processed outside of its document, such as by an effect in a thread. */
interface RenderedRange {
  /** The state that it was read from, and the processed one. */
  readonly before: AudioState;
  readonly after: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask: ChannelMask;
  /** The length of the crossfades at its edges in frames. Ignored if its length has changed. */
  readonly smooth: number;
  /** Whether it was selected. The selection adapts to its new length. */
  readonly selected?: boolean;
  /** Whether the filters of the document are skipped, such as a selection of frequencies. */
  readonly unfiltered?: boolean;
  /** The name of the operation in messages. Default: the label of the step. */
  readonly name?: string;
}

/**
 * Applies a rendered range as one undo step, if it has changed anything. Throws if the document has changed since it
 * was read.
 */
export async function applyRendered(
  document: AudioDocument,
  label: string,
  {
    before,
    after,
    start,
    end,
    mask,
    smooth,
    selected = false,
    unfiltered = false,
    name = label,
  }: RenderedRange,
): Promise<boolean> {
  if (document.state !== before) {
    throw new UserError(`${name} was not applied because the file changed while it was processing.`);
  }
  if (after === before) return true;
  const faded = crossfadeEditBoundaries(before, after, start, end, smooth, mask);
  // If some channels are off, audio of another length was cut to the range.
  const lengthChange = stateLength(after) - stateLength(before);
  const placement = selected ? { selection: { start, end: end + lengthChange } } : {};
  return unfiltered ? document.record(label, faded, placement) : document.apply(label, faded, placement);
}

/** Processes a range of the enabled channels as one undo step. */
export async function applyProcess(
  document: AudioDocument,
  label: string,
  process: Process,
  [start, end] = document.editRange(),
  { smooth = 0, unfiltered }: Partial<Pick<RenderedRange, 'smooth' | 'unfiltered'>> = {},
): Promise<boolean> {
  const { state: before, channelMask: mask } = document;
  const after = await runInSlices(label, (checkpoint) =>
    processRange(before, start, end, process, mask, checkpoint),
  );
  return after
    ? applyRendered(document, label, { before, after, start, end, mask, smooth, unfiltered })
    : false;
}
