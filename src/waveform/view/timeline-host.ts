import type { PeakBudget } from '../../audio/peaks';
import { OverviewPeaks } from '../../timeline/overview-peaks';
import type { RulerHost, Timeline } from '../../timeline/ruler-host';
import type { WaveformView } from './waveform-view';

/** Lets the time ruler and the overview bar show and move an audio document. */
export function createTimelineHost(view: WaveformView, budget: () => PeakBudget): RulerHost {
  const { app, doc } = view;
  // One record for good: the playhead asks for it at every frame.
  const timeline: Timeline = {
    get rate() {
      return doc.sampleRate;
    },
    get length() {
      return doc.length;
    },
    get view() {
      return doc.view;
    },
    get cursor() {
      return view.playhead;
    },
    get selection() {
      return doc.selection;
    },
    get markers() {
      return view.markers().map((marker) => ({ ...marker, selected: view.selectedMarkers.has(marker.id) }));
    },
  };
  const peaks: OverviewPeaks[] = [];
  return {
    timeline: () => timeline,
    seek: (frame) => view.seek(frame),
    snap: (frame, options) => view.snap(frame, options),
    setView: (start, end) => doc.setView(start, end),
    moveMarker: (id, frame, { preview }) => view.moveMarker(id, frame, preview),
    renameMarker: (id) => app.commands.run('marker.rename', { id }),
    selectMarker: (id) => view.selectMarker(id),
    peaksKey: () => doc.state,
    overviewPeaks(columns, frames) {
      if (doc.length === 0) return [];
      const lanes = doc.state.channels.map((channel, c) => {
        peaks[c] ??= new OverviewPeaks();
        return peaks[c].read(channel, frames / columns, columns, budget());
      });
      return view.layered ? [joinLanes(lanes)] : lanes;
    },
  };
}

/** One lane that spans what any of them does. */
function joinLanes([first, ...others]: Float32Array[]): Float32Array {
  for (const lane of others) {
    for (let i = 0; i < first.length; i += 2) {
      first[i] = Math.min(first[i], lane[i]);
      first[i + 1] = Math.max(first[i + 1], lane[i + 1]);
    }
  }
  return first;
}
