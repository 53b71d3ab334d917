import {
  decoderPreRoll,
  durationOf,
  minGapSeconds,
  type Packet,
  type PacketBatch,
  type PacketRun,
} from './packet-run';

export interface TimedRun {
  /** Never empty. */
  readonly packets: PacketRun;
  /** The packets before the run, which prime the decoder. */
  readonly preRoll: PacketRun;
  /** The silence before it, in seconds. */
  readonly gap: number;
  /** Whether the data before it is damaged. */
  readonly followsDamage: boolean;
}

/** Longer gaps are errors in the timestamps. In seconds. */
const maxGapSeconds = 3600;

/**
 * Divides the packets of a stream into runs of `runSeconds`, which threads decode concurrently. Except at gaps and the
 * end, the number of packets is a multiple of `step`.
 */
export async function* readRuns(
  batches: AsyncIterable<PacketBatch>,
  runSeconds: number,
  step: number,
): AsyncGenerator<TimedRun> {
  let packets: Packet[] = [];
  let start: Omit<TimedRun, 'packets'> = { preRoll: [], gap: 0, followsDamage: false };
  for await (const batch of batches) {
    for (const packet of batch.packets) {
      const followsDamage = batch.followsDamage && packet === batch.packets[0];
      if (packets.length > 0) {
        const last = packets[packets.length - 1];
        const pause = packet.timestamp - last.timestamp - last.duration;
        const isGap = pause > (followsDamage ? 0 : minGapSeconds) && pause < maxGapSeconds;
        const isLong = durationOf(packets) >= runSeconds && packets.length % step === 0;
        if (isGap || followsDamage || isLong) {
          yield { packets, ...start };
          const gap = isGap ? pause : 0;
          const before = followsDamage ? [] : decoderPreRoll([...start.preRoll, ...packets], step);
          // Encoders continue after a pause, so decoders need the packets before it, without the gap.
          const preRoll = before.map(({ data, timestamp, duration }) => {
            return { data, timestamp: timestamp + gap, duration };
          });
          start = { preRoll, gap, followsDamage };
          packets = [];
        }
      } else {
        start = { ...start, followsDamage };
      }
      packets.push(packet);
    }
  }
  if (packets.length > 0) yield { packets, ...start };
}
