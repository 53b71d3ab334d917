import type { AudioDocument } from './audio-document';
import type { SampleBlock, SampleChannel } from './samples';

/** What the samples take that can only be reached by undoing or redoing. */
export function historyBytes(documents: readonly AudioDocument[]): number {
  const countNew = startCounting();
  for (const { state } of documents) countNew(state.channels);
  let bytes = 0;
  for (const { history } of documents) {
    for (const { state } of history.entries) bytes += countNew(state.channels);
  }
  return bytes;
}

/** How much of the room is left to small steps where what was saved last takes all of it. */
const shareOfSmallSteps = 0.25;

/**
 * Forgets the oldest steps until the rest fits. What is current stays, and so does what was saved last. However long that
 * is, a few cuts stay too, or undoing the last one would take back all of them. Answers whether any step had to go.
 */
export function trimHistory(documents: readonly AudioDocument[], mostBytes: number): boolean {
  let bytes = historyBytes(documents);
  if (bytes <= mostBytes) return false;
  const steps = removableSteps(documents);
  let removable = steps.reduce((sum, { freed }) => sum + freed, 0);
  let trimmed = false;
  for (const { document, state, freed } of steps) {
    if (bytes <= mostBytes || removable <= shareOfSmallSteps * mostBytes) break;
    document.history.drop(state);
    bytes -= freed;
    removable -= freed;
    trimmed = true;
  }
  return trimmed;
}

/** The steps that may go, the oldest first, with the bytes that each frees once those before it are gone. */
function removableSteps(documents: readonly AudioDocument[]) {
  const countNew = startCounting();
  for (const { state, savedState } of documents) {
    countNew(state.channels);
    if (savedState) countNew(savedState.channels);
  }
  return documents
    .flatMap((document) =>
      document.history.entries
        .filter(({ state }) => state !== document.state && state !== document.savedState)
        .map(({ state, time }) => ({ document, state, time })),
    )
    .sort((a, b) => a.time - b.time)
    .reverse()
    .map((step) => ({ ...step, freed: countNew(step.state.channels) }))
    .reverse();
}

/** Gives the bytes of samples that it has not been given before. */
function startCounting(): (channels: readonly SampleChannel[]) => number {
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
