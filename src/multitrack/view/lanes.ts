import { columnPeaks } from '../../audio/peaks';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';
import { clipRenderParts } from '../../session/graph/parts';
import { clipColor, clipRects } from './clip-rects';
import type { MultitrackView } from './multitrack-view';

/** Draws the rows and, on them, the clips with their sound. */
export function drawLanes(canvas: CrispCanvas, view: MultitrackView): void {
  canvas.clear();
  canvas.fill(readCssVar('--bg-editor'), 0, 0, view.width, view.height);
  for (const row of view.rowsInSight()) {
    const top = row.top - view.scrollY;
    const background = row.track.type === 'master' ? '--bg-panel-alt' : '--bg-track';
    canvas.fill(readCssVar(background), 0, top, view.width, top + row.total);
    canvas.level(readCssVar('--border'), top + row.total - 1);
  }
  for (const rect of clipRects(view)) {
    const { clip, row, left, right, boxTop, boxHeight } = rect;
    const color = clipColor(clip, row.track);
    const { context } = canvas;
    context.globalAlpha = view.doc.selectedClips.has(clip.id) ? 0.5 : 0.3;
    canvas.fill(color, Math.max(-2, left), boxTop, Math.min(view.width + 2, right), boxTop + boxHeight);
    context.globalAlpha = 1;
    for (const [start, end] of clipRenderParts(view.doc.viewState, row.track.id).get(clip.id)?.parts ?? []) {
      const x = Math.max(0, Math.floor(view.xOf(start)));
      drawWave(canvas, view, rect, x, Math.min(view.width, Math.ceil(view.xOf(end))), color);
    }
    context.fillStyle = readCssVar('--text-strong');
    context.fillText(clip.name, Math.max(4, left + 4), boxTop + 11);
  }
}

function drawWave(
  canvas: CrispCanvas,
  view: MultitrackView,
  { clip, waveTop, waveHeight }: ReturnType<typeof clipRects>[number],
  left: number,
  right: number,
  color: string,
): void {
  const channels = view.doc.pool.get(clip.sourceId)?.channels ?? [];
  if (right <= left) return;
  channels.forEach((channel, index) => {
    const height = waveHeight / channels.length;
    const middle = waveTop + (index + 0.5) * height;
    const start = clip.offset + view.frameAt(left) - clip.start;
    const pairs = columnPeaks(channel, start, view.fpp, right - left);
    for (let x = left; x < right; x++) {
      const [low, high] = [pairs[(x - left) * 2], pairs[(x - left) * 2 + 1]];
      if (low <= high)
        canvas.fill(color, x, middle - high * (height / 2), x + 1, middle - low * (height / 2) + 1);
    }
  });
}
