import { SampleBlock, SampleChannel, type SamplePiece } from '../../audio/samples';
import type { FileFlaw } from '../formats/decoded-audio';
import type { AudioSegment } from './block-collector';
import type { StreamInfo, TimedPiece } from './file-messages';
import type { DecodedPiece } from './piece-messages';

export interface TimedDecodedPiece extends Pick<TimedPiece, 'gap' | 'followsDamage' | 'duration'> {
  readonly decoded: DecodedPiece;
}

export interface JoinedAudio {
  readonly sampleRate: number;
  /** Empty: nothing could be decoded. */
  readonly channels: SampleChannel[];
  readonly flaw?: FileFlaw;
}

/** The timing and flaws of the whole stream. */
export type StreamTiming = Pick<StreamInfo, 'start' | 'length' | 'isTruncated' | 'isDamaged'>;

/** Missing audio is only reported from this duration on, since many encoders declare slightly wrong ones. */
const minLossSeconds = 0.2;

/** Joins decoded pieces. Adds silence for missing audio, and drops the encoder's delay and padding. */
export function joinPieces(
  pieces: readonly TimedDecodedPiece[],
  { start, length, isTruncated, isDamaged = false }: StreamTiming,
): JoinedAudio {
  const { sampleRate = 0 } = pieces.find(({ decoded }) => decoded.sampleRate > 0)?.decoded ?? {};
  const first = pieces.flatMap(({ decoded }) => decoded.segments).find(({ blocks }) => blocks.length > 0);
  if (!first) {
    const isLost = pieces.length > 0 || isDamaged || isTruncated;
    return { sampleRate, channels: [], flaw: isLost ? 'damaged' : undefined };
  }
  const sound = new TimelineBuilder(first.blocks.length);
  /** The start of the next piece in frames, and the silence before it in seconds. */
  let at = 0;
  let silence = start;
  for (const { decoded, gap, followsDamage, duration } of pieces) {
    const { segments, position } = decoded;
    isDamaged ||= followsDamage || decoded.damaged || (segments.length === 0 && duration > 0);
    silence += segments.length > 0 ? gap : gap + duration;
    if (segments.length === 0) continue;
    const previousEnd = at;
    at += Math.round(silence * sampleRate);
    silence = 0;
    if (position !== undefined) {
      at = Math.max(previousEnd, position + Math.round(start * sampleRate));
      isDamaged ||= at > previousEnd;
    }
    for (const segment of segments) {
      sound.add(at, segment);
      at += segment.frames;
    }
  }
  // Also fills undecodable audio at the end.
  sound.fillUpTo(at + Math.round(silence * sampleRate));
  const { total = 0, end, padding = end === undefined ? 0 : Number.POSITIVE_INFINITY } = length;
  const isIncomplete = isTruncated || sound.frames < (total - minLossSeconds) * sampleRate;
  const declaredEnd = Math.max(
    Math.round((end ?? 0) * sampleRate),
    sound.frames - Math.round(padding * sampleRate),
  );
  return {
    sampleRate,
    channels: sound.finish(declaredEnd),
    flaw: isIncomplete ? 'incomplete' : isDamaged ? 'damaged' : undefined,
  };
}

/** Builds channels from segments with start times. Drops audio before 0, and overlaps with the previous segment. */
class TimelineBuilder {
  readonly #channels: SamplePiece[][];
  frames = 0;

  constructor(channels: number) {
    this.#channels = Array.from({ length: channels }, () => []);
  }

  add(at: number, { frames, blocks }: AudioSegment): void {
    const skipped = Math.max(0, this.frames - at);
    if (skipped >= frames) return;
    this.fillUpTo(at);
    if (blocks.length === 0) {
      this.#addSilence(frames - skipped);
      return;
    }
    const shared = blocks.map(({ samples, peaks }) => new SampleBlock(samples, peaks));
    for (const [i, pieces] of this.#channels.entries()) {
      pieces.push({ block: shared[i] ?? shared[0], offset: skipped, length: frames - skipped });
    }
    this.frames += frames - skipped;
  }

  /** Adds silence up to a frame. */
  fillUpTo(at: number): void {
    if (at > this.frames) this.#addSilence(at - this.frames);
  }

  finish(frames: number): SampleChannel[] {
    return this.#channels.map((pieces) => new SampleChannel(pieces).slice(0, frames));
  }

  #addSilence(frames: number): void {
    const { pieces } = SampleChannel.silence(frames);
    for (const channel of this.#channels) for (const piece of pieces) channel.push(piece);
    this.frames += frames;
  }
}
