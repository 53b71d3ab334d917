import type { EncodedPacket } from 'mediabunny';
import { opusPacketFrames, opusRate } from '../formats/opus-head';
import { minGapSeconds } from './packet-run';

const aacPacketFrames = 1024;

/** In seconds. Packets that were written at once are closer, and short blocks of Vorbis are longer. */
const maxBurstSpacing = 0.0015;

/**
 * In MP4 and Matroska files, packets last until the next one starts, so one before a gap includes the gap. Subtracts it.
 * A recorder that was late writes many packets at once, so only the delay that remains after them is a gap. Returns the
 * first `count` packets, and looks for such delays in all of them.
 */
export function excludeGaps(
  packets: readonly EncodedPacket[],
  count: number,
  codec: string,
  sampleRate: number,
): EncodedPacket[] {
  const durations = packets.map(({ duration }) => duration).sort((a, b) => a - b);
  const median = durations[durations.length >> 1];
  // Recorders that write several packets at once give most of them no duration. HE-AAC packets are twice as long.
  const aacDuration = aacPacketFrames / sampleRate;
  const typical = codec === 'aac' ? Math.max(1, Math.round(median / aacDuration)) * aacDuration : median;
  const audioDuration = ({ data, duration }: EncodedPacket) => {
    if (codec === 'opus') return opusPacketFrames(data) / opusRate;
    const isVorbisBlock = codec === 'vorbis' && duration > maxBurstSpacing;
    return isVorbisBlock ? Math.min(duration, typical) : typical;
  };
  /** The end of the packets that were written at once. Their timestamps may be those of the first one. */
  let burstEnd = 0;
  return packets.slice(0, count).map((packet, i) => {
    const { timestamp, duration } = packet;
    // In Matroska files, the last packet of a cluster may have a duration without the gap.
    const nextStart = packets[i + 1]?.timestamp ?? timestamp + duration;
    const ownDuration = audioDuration(packet);
    const isInBurst = timestamp - packets[i - 1]?.timestamp < maxBurstSpacing;
    burstEnd = (isInBurst ? burstEnd : timestamp) + ownDuration;
    let end = timestamp + ownDuration;
    const pause = nextStart - end;
    if (pause <= minGapSeconds) return packet;
    let delay = nextStart - burstEnd;
    for (const later of packets.slice(i + 1)) {
      delay = Math.min(delay, later.timestamp - end);
      end += audioDuration(later);
    }
    if (delay <= minGapSeconds) return packet.clone({ duration: nextStart - timestamp });
    // Differences of less than a packet are errors in the timestamps.
    const gap = pause - delay < ownDuration ? pause : delay;
    return packet.clone({ duration: nextStart - timestamp - gap });
  });
}
