import { SampleBlock, SampleChannel, type SamplePiece } from '../../audio/samples';
import type { FileFlaw } from '../formats/decoded-audio';
import type { SoundFacts, TimedPiece } from './file-messages';
import type { DecodedPiece } from './piece-messages';
import type { SoundSegment } from './sound-blocks';

export interface PlacedPiece extends Pick<TimedPiece, 'gap' | 'isResumed' | 'duration'> {
  readonly decoded: DecodedPiece;
}

export interface JoinedSound {
  readonly sampleRate: number;
  /** None when nothing could be decoded. */
  readonly channels: SampleChannel[];
  readonly flaw?: FileFlaw;
}

/** What the pieces alone don't tell. */
export type PlacedSound = Pick<SoundFacts, 'start' | 'length' | 'isCutOff' | 'isDamaged'>;

/** In seconds: less than this many encoders miscount. */
const shortestLoss = 0.2;

/** The sound of a file out of its decoded pieces, with silence for what is missing and without what only fills packets. */
export function joinPieces(
  pieces: readonly PlacedPiece[],
  { start, length, isCutOff, isDamaged = false }: PlacedSound,
): JoinedSound {
  const { sampleRate = 0 } = pieces.find(({ decoded }) => decoded.sampleRate > 0)?.decoded ?? {};
  const first = pieces.flatMap(({ decoded }) => decoded.segments).find(({ blocks }) => blocks.length > 0);
  if (!first) {
    const isLost = pieces.length > 0 || isDamaged || isCutOff;
    return { sampleRate, channels: [], flaw: isLost ? 'damaged' : undefined };
  }
  const sound = new SoundLine(first.blocks.length);
  /** Where the next piece begins, in frames, and the seconds without sound before it. */
  let at = 0;
  let silence = start;
  for (const { decoded, gap, isResumed, duration } of pieces) {
    const { segments, position } = decoded;
    isDamaged ||= isResumed || decoded.damaged || (segments.length === 0 && duration > 0);
    silence += segments.length > 0 ? gap : gap + duration;
    if (segments.length === 0) continue;
    const follows = at;
    at += Math.round(silence * sampleRate);
    silence = 0;
    if (position !== undefined) {
      at = Math.max(follows, position + Math.round(start * sampleRate));
      isDamaged ||= at > follows;
    }
    for (const segment of segments) {
      sound.add(at, segment);
      at += segment.frames;
    }
  }
  // Also what could not be decoded at the end has its place.
  sound.fillUpTo(at + Math.round(silence * sampleRate));
  const { total = 0, end, padding = 0 } = length;
  const isIncomplete = isCutOff || sound.frames < (total - shortestLoss) * sampleRate;
  const stated =
    end === undefined ? sound.frames - Math.round(padding * sampleRate) : Math.round(end * sampleRate);
  return {
    sampleRate,
    channels: sound.finish(stated),
    flaw: isIncomplete ? 'incomplete' : isDamaged ? 'damaged' : undefined,
  };
}

/** Channels that grow by segments of sound, each at its place. What lies before 0, or before the last one's end, is left out. */
class SoundLine {
  readonly #channels: SamplePiece[][];
  frames = 0;

  constructor(channels: number) {
    this.#channels = Array.from({ length: channels }, () => []);
  }

  add(at: number, { frames, blocks }: SoundSegment): void {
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

  /** With silence. */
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
