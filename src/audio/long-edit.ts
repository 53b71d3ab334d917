import { UserError } from '../core/command';
import type { EditPlacement } from '../core/documents/timeline-document';
import type { Checkpoint } from '../core/pacing';
import { runInSlices } from '../core/ui/progress';
import type { AudioDocument } from './audio-document';
import type { ChannelMask } from './edits';
import { crossfadeEditBoundaries, type Process, processRange } from './processing';
import { type AudioState, stateLength } from './state';

/**
 * An edit that may take a while, as one step. What reached the document meanwhile, such as a recording, is never
 * overwritten: the edit fails instead. False when the user cancelled it.
 */
export async function applyLongEdit(
  document: AudioDocument,
  label: string,
  edit: (state: AudioState, checkpoint: Checkpoint) => Promise<AudioState>,
  placement?: EditPlacement,
): Promise<boolean> {
  const { state } = document;
  const edited = await runInSlices(label, (checkpoint) => edit(state, checkpoint));
  return edited ? document.applyTo(state, label, edited, placement) : false;
}

/** A range that was worked on outside of its document, such as by an effect in a thread. */
interface RenderedRange {
  /** The audio that it was read from, and what has come of it. */
  readonly before: AudioState;
  readonly after: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask: ChannelMask;
  /** Frames over which its edges fade, unless its length has changed. */
  readonly smooth: number;
  /** Whether it was selected. It stays so, at its new length. */
  readonly selected?: boolean;
  /** What the user knows the work by. Default: the step's label. */
  readonly name?: string;
}

/**
 * Puts a rendered range in its place, as one step where it has changed. A document that has moved on since then keeps
 * what reached it: this fails instead.
 */
export async function applyRendered(
  document: AudioDocument,
  label: string,
  { before, after, start, end, mask, smooth, selected = false, name = label }: RenderedRange,
): Promise<boolean> {
  if (document.state !== before) {
    throw new UserError(`${name} was not applied because the file changed while it was processing.`);
  }
  if (after === before) return true;
  const faded = crossfadeEditBoundaries(before, after, start, end, smooth, mask);
  // Where some channels are off, audio of another length was cut to the range.
  const moved = stateLength(after) - stateLength(before);
  return document.apply(label, faded, selected ? { selection: { start, end: end + moved } } : {});
}

/** Processes a range of the enabled channels as one step, with `smooth` frames of crossfade at its edges. */
export async function applyProcess(
  document: AudioDocument,
  label: string,
  process: Process,
  [start, end] = document.editRange(),
  smooth = 0,
): Promise<boolean> {
  const { state: before, channelMask: mask } = document;
  const after = await runInSlices(label, (checkpoint) =>
    processRange(before, start, end, process, mask, checkpoint),
  );
  return after ? applyRendered(document, label, { before, after, start, end, mask, smooth }) : false;
}
