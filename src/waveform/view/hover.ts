import { gainToDb } from '../../core/ui/decibels';
import { channelLabel, laneAt } from './lanes';
import { grabPixels } from './selecting';
import type { WaveformView } from './waveform-view';

/** Reports the level under the pointer to the status bar, and shows by its shape what a press would do. */
export function reportHover(view: WaveformView, event: PointerEvent): void {
  const { app, doc, fpp, surface } = view;
  const { x, y } = view.pointIn(event);
  const frame = Math.floor(view.frameAt(x));
  const inside = frame >= 0 && frame < doc.length;
  app.emit('cursor-data', inside ? levelAt(view, frame, y) : null);
  const { start, end } = doc.selection;
  const nearEdge = [start, end].some((edge) => Math.abs(view.frameAt(x) - edge) < grabPixels * fpp);
  const shapes = view.visibleLayers().map((layer) => layer.cursor?.(event));
  surface.style.cursor = shapes.findLast(Boolean) ?? (doc.hasSelection && nearEdge ? 'ew-resize' : 'text');
}

function levelAt(view: WaveformView, frame: number, y: number) {
  const { channels, sampleRate: rate } = view.doc.state;
  const lane = view.layered ? -1 : laneAt(view.lanes(), y);
  const heard = lane < 0 ? channels : [channels[lane]];
  const peak = Math.max(...heard.map((channel) => Math.abs(channel.toArray(frame, frame + 1)[0])));
  const channel = lane < 0 ? undefined : channelLabel(lane, channels.length);
  return { frame, rate, channel, db: gainToDb(peak) };
}
