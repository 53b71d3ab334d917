import type { AudioDocument } from './audio-document';
import type { SampleBlock, SampleChannel } from './samples';

/** The size of all samples that only undo or redo can restore. */
export function historyBytes(documents: readonly AudioDocument[]): number {
  const countNewBytes = createByteCounter();
  for (const { state } of documents) countNewBytes(state.channels);
  let bytes = 0;
  for (const { history } of documents) {
    for (const { state } of history.entries) bytes += countNewBytes(state.channels);
  }
  return bytes;
}

/** The fraction of the limit that small steps may take up, however large the last saved state is. */
const smallStepsFraction = 0.25;

/**
 * Drops the oldest undo steps until the others fit into `maxBytes`. Keeps the current and the last saved state.
 * However large that one is, a few small steps stay, so that undo does not revert all of them at once. Returns whether
 * any step was dropped.
 */
export function trimHistory(documents: readonly AudioDocument[], maxBytes: number): boolean {
  let bytes = historyBytes(documents);
  if (bytes <= maxBytes) return false;
  const steps = removableSteps(documents);
  let removable = steps.reduce((sum, { freed }) => sum + freed, 0);
  let trimmed = false;
  for (const { document, state, freed } of steps) {
    if (bytes <= maxBytes || removable <= smallStepsFraction * maxBytes) break;
    document.history.removeStep(state);
    bytes -= freed;
    removable -= freed;
    trimmed = true;
  }
  return trimmed;
}

/** The steps that can be dropped, the oldest first, with the bytes that each frees after those before it. */
function removableSteps(documents: readonly AudioDocument[]) {
  const countNewBytes = createByteCounter();
  for (const { state, savedState } of documents) {
    countNewBytes(state.channels);
    if (savedState) countNewBytes(savedState.channels);
  }
  return documents
    .flatMap((document) =>
      document.history.entries
        .filter(({ state }) => state !== document.state && state !== document.savedState)
        .map(({ state, time }) => ({ document, state, time })),
    )
    .sort((a, b) => a.time - b.time)
    .reverse()
    .map((step) => ({ ...step, freed: countNewBytes(step.state.channels) }))
    .reverse();
}

/** Returns a function that sums up the bytes of samples it has not seen before. */
function createByteCounter(): (channels: readonly SampleChannel[]) => number {
  const counted = new Set<SampleChannel | SampleBlock>();
  return (channels) => {
    let bytes = 0;
    for (const channel of channels) {
      if (counted.has(channel)) continue;
      counted.add(channel);
      for (const { block } of channel.pieces) {
        if (counted.has(block)) continue;
        counted.add(block);
        bytes += block.data.byteLength;
      }
    }
    return bytes;
  };
}
