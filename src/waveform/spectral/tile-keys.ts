import type { SampleChannel } from '../../audio/samples';

/**
 * Names the samples from one frame of a channel up to another by the blocks that hold them. Wherever the same samples
 * lie, in this document or in another one, they have the same name.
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

/** The same for one analysis window, shorter where it lies within one block. */
export function windowContentKey(channel: SampleChannel, start: number, size: number): string {
  if (start >= 0 && start + size <= channel.length) {
    const i = channel.pieceIndex(start);
    const { block, offset, length } = channel.pieces[i];
    const skipped = start - channel.starts[i];
    if (skipped + size <= length) return `${block.id}@${offset + skipped}`;
  }
  return spanContentKey(channel, start, start + size);
}

/** 64 bits for a long text, as two hashes side by side. */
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
