import type { AudioDocument } from './audio-document';
import type { SampleBlock, SampleChannel } from './samples';

/** What the samples take that can only be reached by undoing or redoing. */
export function historyBytes(documents: readonly AudioDocument[]): number {
  const current = new Set<SampleBlock>();
  const seen = new Set<SampleChannel>();
  const visit = (channels: readonly SampleChannel[], see: (block: SampleBlock) => void) => {
    for (const channel of channels) {
      if (seen.has(channel)) continue;
      seen.add(channel);
      for (const { block } of channel.pieces) see(block);
    }
  };
  for (const { state } of documents) visit(state.channels, (block) => current.add(block));
  const past = new Set<SampleBlock>();
  for (const { history } of documents) {
    for (const { state } of history.entries) {
      visit(state.channels, (block) => {
        if (!current.has(block)) past.add(block);
      });
    }
  }
  let bytes = 0;
  for (const { data } of past) bytes += data.byteLength;
  return bytes;
}

/**
 * Forgets the oldest steps until the rest fits. What is current stays, and so does what was saved last. Answers
 * whether any had to go.
 */
export function trimHistory(documents: readonly AudioDocument[], mostBytes: number): boolean {
  let trimmed = false;
  while (historyBytes(documents) > mostBytes) {
    const [oldest] = documents
      .flatMap((document) =>
        document.history.entries
          .filter(({ state }) => state !== document.state && state !== document.savedState)
          .slice(0, 1)
          .map((entry) => ({ document, entry })),
      )
      .sort((a, b) => a.entry.time - b.entry.time);
    if (!oldest) break;
    oldest.document.history.drop(oldest.entry);
    trimmed = true;
  }
  return trimmed;
}
