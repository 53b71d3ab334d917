import {
  durationOf,
  type Packet,
  type PacketBatch,
  type PacketRun,
  shortestGap,
  warmUpOf,
} from './packet-run';

export interface TimedRun {
  /** Never empty. */
  readonly packets: PacketRun;
  /** Those right before it, for the decoder to warm up. */
  readonly before: PacketRun;
  /** Seconds without any packet before it. */
  readonly gap: number;
  /** Whether a damaged place lies before it. */
  readonly isResumed: boolean;
}

/** More than this is a mistake, in seconds. */
const longestGap = 3600;

/**
 * The packets of a stream in runs that threads decode side by side: each as many seconds long, and a multiple of `step`
 * packets, but for the last.
 */
export async function* readRuns(
  batches: AsyncIterable<PacketBatch>,
  runSeconds: number,
  step: number,
): AsyncGenerator<TimedRun> {
  let packets: Packet[] = [];
  let start: Omit<TimedRun, 'packets'> = { before: [], gap: 0, isResumed: false };
  for await (const batch of batches) {
    for (const packet of batch.packets) {
      const isResumed = batch.isResumed && packet === batch.packets[0];
      if (packets.length > 0) {
        const last = packets[packets.length - 1];
        const pause = packet.timestamp - last.timestamp - last.duration;
        const isGap = pause > (isResumed ? 0 : shortestGap) && pause < longestGap;
        const isLong = durationOf(packets) >= runSeconds && packets.length % step === 0;
        if (isGap || isResumed || isLong) {
          yield { packets, ...start };
          const before = isGap || isResumed ? [] : warmUpOf(packets, step);
          start = { before, gap: isGap ? pause : 0, isResumed };
          packets = [];
        }
      } else {
        start = { ...start, isResumed };
      }
      packets.push(packet);
    }
  }
  if (packets.length > 0) yield { packets, ...start };
}
