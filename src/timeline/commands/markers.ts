import type { App } from '../../core/app';
import { type Command, type CommandArguments, nullIfCancelled } from '../../core/command';
import {
  createMarker,
  type Marker,
  markerEdges,
  markerEnd,
  nextMarkerName,
  sortMarkers,
} from '../../core/documents/markers';
import { stripExtension } from '../../core/file-names';
import { markerListText } from '../marker-list';
import { selectedMarkerIds } from '../marker-selection';
import { jumpPlayheadTo } from '../playhead';
import type { AnyTimelineDocument } from '../timeline-view';
import { timelineCommand } from './timeline-command';

export const markerCommands: Command[] = [
  timelineCommand({
    id: 'marker.add',
    label: 'Add Cue Marker',
    run: (_, { currentView }) => currentView?.addMarker?.({ range: false }),
  }),
  timelineCommand({
    id: 'marker.addPoint',
    label: 'Add Point Marker',
    run: (_, { currentView }) => currentView?.addMarker?.({ range: false }),
  }),
  timelineCommand({
    id: 'marker.addRange',
    label: 'Add Range Marker',
    enabled: ({ hasSelection }) => hasSelection,
    run: (_, { currentView }) => currentView?.addMarker?.({ range: true }),
  }),
  timelineCommand({
    id: 'marker.addSubclip',
    label: 'Add Subclip Marker',
    enabled: ({ hasSelection }) => hasSelection,
    run: (document, app) => addTypedMarker(app, document, 'subclip'),
  }),
  timelineCommand({
    id: 'marker.addCart',
    label: 'Add Cart Timer Marker',
    run: (document, app) => addTypedMarker(app, document, 'cart'),
  }),
  timelineCommand({
    id: 'marker.rename',
    label: 'Rename Selected Marker',
    once: true,
    enabled: (document, app, args) => args?.id || selectedMarkers(app, document, args).length > 0,
    async run(document, app, args) {
      const chosen = args?.id
        ? document.state.markers.find(({ id }) => id === args.id)
        : selectedMarkers(app, document, args)[0];
      if (!chosen) return;
      const { openMarkerDialog } = await import('../marker-dialog');
      const changes = await openMarkerDialog(chosen);
      if (!changes) return;
      const { markers } = document.state;
      applyMarkers(
        document,
        'Rename Marker',
        markers.map((marker) => (marker.id === chosen.id ? { ...marker, ...changes } : marker)),
      );
    },
  }),
  timelineCommand({
    id: 'marker.deleteSelected',
    label: 'Delete Selected Markers',
    enabled: (document, app, args) => selectedMarkers(app, document, args).length > 0,
    run(document, app, args) {
      const going = selectedMarkers(app, document, args);
      applyMarkers(
        document,
        going.length > 1 ? 'Delete Markers' : 'Delete Marker',
        document.state.markers.filter((marker) => !going.includes(marker)),
      );
    },
  }),
  timelineCommand({
    id: 'marker.deleteAll',
    label: 'Delete All Markers',
    enabled: hasMarkers,
    run: (document) => applyMarkers(document, 'Delete All Markers', []),
  }),
  timelineCommand({
    id: 'marker.merge',
    label: 'Merge Selected Markers',
    enabled: (document, app, args) => selectedMarkers(app, document, args).length > 1,
    run(document, app, args) {
      const merging = selectedMarkers(app, document, args);
      const [{ name, type }] = merging;
      const start = Math.min(...merging.map((marker) => marker.start));
      const duration = Math.max(...merging.map(markerEnd)) - start;
      const others = document.state.markers.filter((marker) => !merging.includes(marker));
      const merged = createMarker({ start, duration, name, type });
      applyMarkers(document, 'Merge Markers', sortMarkers([...others, merged]));
    },
  }),
  timelineCommand({
    id: 'marker.convertRange',
    label: 'Convert to Range',
    enabled(document, app, args) {
      const selected = selectedMarkers(app, document, args);
      return selected.length === 1 && selected[0].duration === 0 && document.hasSelection;
    },
    run(document, app, args) {
      const [point] = selectedMarkers(app, document, args);
      const { start, end } = document.selection;
      const range = { ...point, start, duration: end - start };
      applyMarkers(
        document,
        'Convert Marker',
        document.state.markers.map((marker) => (marker === point ? range : marker)),
      );
    },
  }),
  timelineCommand({
    id: 'marker.previous',
    label: 'Move Playhead to Previous Marker',
    autoRepeats: true,
    run({ state }, app) {
      const edges = markerEdges(state.markers).filter((frame) => frame < app.playhead - 1);
      jumpPlayheadTo(app, Math.max(0, ...edges));
    },
  }),
  timelineCommand({
    id: 'marker.next',
    label: 'Move Playhead to Next Marker',
    autoRepeats: true,
    run({ state, length }, app) {
      const edges = markerEdges(state.markers).filter((frame) => frame > app.playhead + 1);
      jumpPlayheadTo(app, Math.min(length, ...edges));
    },
  }),
  timelineCommand({
    id: 'file.exportMarkers',
    label: 'Markers...',
    enabled: (document, { files }) => files && hasMarkers(document),
    run(document, app) {
      const text = markerListText(app, document);
      // Without this byte order mark, spreadsheets misread all characters that are not ASCII.
      const mark = /^\p{ASCII}*$/u.test(text) ? '' : '\uFEFF';
      const list = new Blob([mark, text], { type: 'text/csv' });
      const name = `${stripExtension(document.name)} Markers.csv`;
      return nullIfCancelled(app.files!.downloadBlob(list, name));
    },
  }),
];

/** Adds a marker over the selection or at the playhead, with a name and a number by its type. */
function addTypedMarker(app: App, document: AnyTimelineDocument, type: 'subclip' | 'cart'): Marker {
  const { markers } = document.state;
  const { start, end } = document.selection;
  const marker = createMarker({
    ...(document.hasSelection ? { start, duration: end - start } : { start: app.playhead }),
    type,
    name: nextMarkerName(markers, type === 'cart' ? 'Cart' : 'Subclip'),
  });
  const label = type === 'cart' ? 'Add Cart Timer Marker' : 'Add Subclip Marker';
  applyMarkers(document, label, sortMarkers([...markers, marker]));
  app.currentView?.selectMarker?.(marker.id);
  return marker;
}

function applyMarkers(document: AnyTimelineDocument, label: string, markers: readonly Marker[]): void {
  document.apply(label, { ...document.state, markers });
}

/** The markers with the given ids, or the selected ones, in the order of the document. */
function selectedMarkers(app: App, { state }: AnyTimelineDocument, args?: CommandArguments): Marker[] {
  const named = Array.isArray(args?.ids) && args.ids.length > 0 ? args.ids : selectedMarkerIds(app);
  const ids = new Set(named);
  return state.markers.filter(({ id }) => ids.has(id));
}

function hasMarkers({ state }: AnyTimelineDocument): boolean {
  return state.markers.length > 0;
}
