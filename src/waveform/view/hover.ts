import { gainToDb } from '../../core/decibels';
import { channelLabel, channelsToSelect, laneAt } from './lanes';
import { grabPixels } from './selection-drag';
import type { WaveformView } from './waveform-view';

/** Reports the level under the pointer to the status bar, and sets the cursor to what a press would do. */
export function reportHover(view: WaveformView, event: PointerEvent): void {
  const { app, doc, fpp, surface } = view;
  const { x, y } = view.pointIn(event);
  const frame = Math.floor(view.frameAt(x));
  const inside = frame >= 0 && frame < doc.length;
  app.emit('cursor-data', inside ? levelAt(view, frame, y) : null);
  const { start, end } = doc.selection;
  const nearEdge = [start, end].some((edge) => Math.abs(view.frameAt(x) - edge) < grabPixels * fpp);
  const layerCursors = view.visibleLayers().map((layer) => layer.cursor?.(event));
  const defaultCursor = doc.hasSelection && nearEdge ? 'ew-resize' : selectionCursor(view, y);
  surface.style.cursor = layerCursors.findLast(Boolean) ?? defaultCursor;
}

/** The cursor for selecting. If a drag would select in a single channel, the cursor shows the channel's name. */
function selectionCursor(view: WaveformView, y: number): string {
  const channels = channelsToSelect(y, view.lanes(), view.waveHeight) ?? [];
  if (channels.filter(Boolean).length !== 1) return 'text';
  const name = channelLabel(channels.indexOf(true), channels.length);
  const beam = '<path d="M3 2h6M6 2v16M3 18h6" fill="none" stroke';
  const textAttributes = `x="11" y="18" style="font:600 11px sans-serif" paint-order="stroke"`;
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="20">${beam}="#000" stroke-width="3"/>` +
    `${beam}="#fff"/><text ${textAttributes} fill="#fff" stroke="#000" stroke-width="3">${name}</text></svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}") 6 10, text`;
}

function levelAt(view: WaveformView, frame: number, y: number) {
  const { channels, sampleRate: rate } = view.doc.state;
  const lane = view.layered ? -1 : laneAt(view.lanes(), y);
  const hovered = lane < 0 ? channels : [channels[lane]];
  const peak = Math.max(...hovered.map((channel) => Math.abs(channel.toArray(frame, frame + 1)[0])));
  const channel = lane < 0 ? undefined : channelLabel(lane, channels.length);
  return { frame, rate, channel, db: gainToDb(peak) };
}
