import type { EditPlacement } from '../core/documents/timeline-document';
import type { Checkpoint } from '../core/pacing';
import { runInSlices } from '../core/ui/progress';
import type { AudioDocument } from './audio-document';
import { crossfadeEditBoundaries, type Process, processRange } from './processing';
import type { AudioState } from './state';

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

/** Processes a range of the enabled channels as one step, with `smooth` frames of crossfade at its edges. */
export function applyProcess(
  document: AudioDocument,
  label: string,
  process: Process,
  [start, end] = document.editRange(),
  smooth = 0,
): Promise<boolean> {
  const { channelMask } = document;
  return applyLongEdit(document, label, async (state, checkpoint) => {
    const processed = await processRange(state, start, end, process, channelMask, checkpoint);
    return crossfadeEditBoundaries(state, processed, start, end, smooth, channelMask);
  });
}
