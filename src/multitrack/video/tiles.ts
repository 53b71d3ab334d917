import type { VideoClip } from '../../session/records';
import { videoFrameAt } from '../../session/video';

/** A thumbnail's place on the lane, in layout pixels, and the time of its picture in the media, in seconds. */
export interface VideoTile {
  readonly x: number;
  readonly time: number;
}

export interface TileView {
  /** The first frame in sight. */
  readonly start: number;
  readonly fpp: number;
  /** Of the lane and of one tile, in layout pixels. */
  readonly width: number;
  readonly tileWidth: number;
  readonly sampleRate: number;
}

const minStep = 1 / 32;
/** Before the end of the media, where there would be no picture. */
const endMargin = 1 / 60;

/**
 * Lays thumbnails over what is in sight of a clip. They begin with the clip, and their times are multiples of a power of
 * two: the same few pictures so serve while the view scrolls and zooms. `duration` is 0 where it is not known.
 */
export function videoTiles(
  clip: VideoClip,
  { start: viewStart, fpp, width, tileWidth, sampleRate }: TileView,
  duration: number,
  maxTiles = 400,
): { tiles: VideoTile[]; step: number } {
  const { start, length } = clip;
  const tiles: VideoTile[] = [];
  const frames = tileWidth * fpp;
  if (!(frames > 0)) return { tiles, step: 0 };
  const end = Math.min(viewStart + width * fpp, start + length);
  const step = Math.max(minStep, 2 ** Math.floor(Math.log2(frames / sampleRate)));
  const latest = duration > 0 ? Math.max(0, duration - endMargin) : Number.POSITIVE_INFINITY;
  const first = Math.max(0, Math.floor((viewStart - start) / frames));
  for (let index = first; index * frames < end - start && tiles.length < maxTiles; index++) {
    const at = index * frames;
    const time = Math.round(videoFrameAt(clip, start + at) / sampleRate / step) * step;
    tiles.push({ x: (start + at - viewStart) / fpp, time: Math.min(latest, time) });
  }
  return { tiles, step };
}
