import { getResolvedTheme } from '../../core/prefs/theme';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { canvasLabelFont } from '../../core/ui/crisp-canvas';
import { clipEnd } from '../../session/queries';
import type { VideoClip } from '../../session/records';
import type { VideoSource } from '../../session/video';
import { drawHatching, drawSelectedTime } from '../view/lane-background';
import type { MultitrackView } from '../view/multitrack-view';
import type { TextCache } from '../view/text-cache';
import type { VideoThumbnails } from './thumbnails';
import { videoTiles } from './tiles';

const clipColor = '#6f7fa0';
const bandHeight = 14;
/** On lanes with less height, the clip shows no name. */
const minHeightForBand = 30;
const minTileWidth = 16;

export interface VideoLaneContent {
  readonly clip: VideoClip;
  readonly source: VideoSource | null;
  /** Null while the media is offline. */
  readonly thumbnails: VideoThumbnails | null;
  readonly selected: boolean;
}

interface Box {
  readonly left: number;
  readonly right: number;
  readonly boxTop: number;
  readonly boxHeight: number;
}

export function drawVideoLane(
  canvas: CrispCanvas,
  textCache: TextCache,
  view: MultitrackView,
  video: VideoLaneContent,
): void {
  const { width } = view;
  const { height } = canvas;
  canvas.clear();
  canvas.fill(readCssVar('--bg-track'), 0, 0, width, height);
  drawSelectedTime(canvas, view, height);
  const [left, right] = [video.clip.start, clipEnd(video.clip)].map((frame) => view.xOf(frame));
  if (right > -2 && left < width + 2) {
    drawClip(canvas, textCache, view, video, { left, right, boxTop: 2, boxHeight: Math.max(4, height - 4) });
  }
  canvas.horizontalLine(readCssVar('--border'), height - 1);
}

function drawClip(
  canvas: CrispCanvas,
  textCache: TextCache,
  view: MultitrackView,
  video: VideoLaneContent,
  box: Box,
): void {
  const { context } = canvas;
  const { clip, thumbnails, selected } = video;
  const { left, right, boxTop, boxHeight } = box;
  const [from, to] = [Math.max(-2, left), Math.min(view.width + 2, right)];
  const color = thumbnails ? clipColor : readCssVar('--text-faint');
  const band = boxHeight >= minHeightForBand ? bandHeight : 0;
  context.save();
  context.beginPath();
  context.rect(from, boxTop, to - from, boxHeight);
  context.clip();
  context.globalAlpha = selected ? 0.5 : getResolvedTheme() === 'dark' ? 0.32 : 0.26;
  canvas.fill(color, from, boxTop, to, boxTop + boxHeight);
  context.globalAlpha = 1;
  const thumbnailBox = { ...box, boxTop: boxTop + band, boxHeight: boxHeight - band };
  if (thumbnails) drawThumbnails(canvas, view, video, thumbnails, thumbnailBox);
  else drawHatching(canvas, box, view.width);

  context.font = canvasLabelFont;
  const textStart = Math.max(0, left) + 5;
  const maxTextWidth = Math.max(10, to - textStart - 5);
  if (band > 0) {
    context.globalAlpha = selected ? 0.95 : 0.75;
    canvas.fill(color, from, boxTop, to, boxTop + band);
    context.globalAlpha = 1;
    const status = `${clip.locked ? ' (locked)' : ''}${thumbnails ? '' : ' (media offline)'}`;
    textCache.draw(textCache.truncate(clip.name + status, maxTextWidth), textStart, boxTop + band / 2 + 0.5);
  } else if (!thumbnails) {
    textCache.draw(
      textCache.truncate('Media offline', maxTextWidth),
      textStart,
      boxTop + boxHeight / 2 + 0.5,
    );
  }
  context.restore();

  context.globalAlpha = selected ? 1 : 0.45;
  context.strokeStyle = selected ? readCssVar('--accent-strong') : '#000';
  context.lineWidth = selected ? 2 : 1;
  context.strokeRect(left + 0.5, boxTop + 0.5, Math.max(1, right - left - 1), boxHeight - 1);
  context.globalAlpha = 1;
}

/** Draws the thumbnails. Missing ones are requested, and replaced by their nearest neighbour meanwhile. */
function drawThumbnails(
  canvas: CrispCanvas,
  view: MultitrackView,
  { clip, source }: VideoLaneContent,
  thumbnails: VideoThumbnails,
  { boxTop, boxHeight }: Box,
): void {
  if (boxHeight <= 6 || thumbnails.failed) return;
  const { context, dpr } = canvas;
  const { width = 0, height = 0, duration = 0 } = source ?? {};
  const tileWidth = Math.max(minTileWidth, boxHeight * (width && height ? width / height : 16 / 9));
  thumbnails.setHeight(boxHeight * dpr);
  const tileView = { start: view.doc.view.start, fpp: view.fpp, width: view.width, tileWidth };
  const { tiles, step } = videoTiles(clip, { ...tileView, sampleRate: view.doc.sampleRate }, duration);
  const missing: number[] = [];
  for (const { x, time } of tiles) {
    let thumbnail = thumbnails.get(time);
    if (!thumbnail) {
      missing.push(time);
      thumbnail = thumbnails.nearest(time, Math.max(8 * step, 2));
    }
    if (thumbnail) context.drawImage(thumbnail, x, boxTop, tileWidth, boxHeight);
    context.globalAlpha = 0.35;
    canvas.verticalLine('#000', x, boxTop, boxTop + boxHeight);
    context.globalAlpha = 1;
  }
  thumbnails.request(missing);
}
