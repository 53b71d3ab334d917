import type { SampleChannel } from '../../audio/samples';

/**
 * Returns a content key for a range of samples, made of the blocks that store them. Equal ranges have the same key at
 * any position, and in any document.
 */
export function spanContentKey(channel: SampleChannel, from: number, to: number): string {
  const parts: string[] = [];
  if (from < 0) parts.push(`z${Math.min(to, 0) - from}`);
  const end = Math.min(channel.length, to);
  let frame = Math.max(0, from);
  for (let i = channel.pieceIndex(frame); frame < end; i++) {
    const { block, offset, length } = channel.pieces[i];
    const skipped = frame - channel.starts[i];
    const run = Math.min(length - skipped, end - frame);
    parts.push(`${block.id}@${offset + skipped}+${run}`);
    frame += run;
  }
  if (to > channel.length) parts.push(`z${to - Math.max(from, channel.length)}`);
  return parts.join(',');
}

/** The content key of an analysis window. Shorter if the window lies within one block. */
export function windowContentKey(channel: SampleChannel, start: number, size: number): string {
  if (start >= 0 && start + size <= channel.length) {
    const i = channel.pieceIndex(start);
    const { block, offset, length } = channel.pieces[i];
    const skipped = start - channel.starts[i];
    if (skipped + size <= length) return `${block.id}@${offset + skipped}`;
  }
  return spanContentKey(channel, start, start + size);
}

/** Hashes a long text to 64 bits: FNV-1a and a second 32-bit hash. */
export function tileKeyHash(text: string): string {
  let first = 2166136261;
  let second = 16777619 ^ text.length;
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i);
    first = Math.imul(first ^ code, 16777619);
    second = Math.imul(second ^ code, 1540483477) ^ (second >>> 15);
  }
  return (first >>> 0).toString(16) + (second >>> 0).toString(16);
}
