import type { VideoClip } from '../../session/records';
import { videoFrameAt } from '../../session/video';

/** The horizontal position of a thumbnail on the lane, in layout pixels, and its time in the media, in seconds. */
export interface VideoTile {
  readonly x: number;
  readonly time: number;
}

export interface TileView {
  /** The first visible frame. */
  readonly start: number;
  readonly fpp: number;
  /** The widths of the lane and of a thumbnail, in layout pixels. */
  readonly width: number;
  readonly tileWidth: number;
  readonly sampleRate: number;
}

const minStep = 1 / 32;
/** In seconds. There is no frame at the very end of the media. */
const endMargin = 1 / 60;

/**
 * Lays out the thumbnails of the visible part of a clip. They start at the clip's edge, and their times are multiples
 * of a power of two, so that scrolling and zooming reuse cached ones. `duration` is 0 if unknown.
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
