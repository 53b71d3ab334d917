import type { Command } from '../command';

/** Panel id and name in the Window menu. A panel that no feature has registered stays off. */
const panels: readonly [id: string, label: string][] = [
  ['editor', 'Editor'],
  ['mixer', 'Mixer'],
  ['properties', 'Properties'],
  ['assistant', 'Sound Assistant'],
  ['levels', 'Level Meters'],
  ['markers', 'Markers'],
  ['files', 'Files'],
  ['effects', 'Effects Rack'],
  ['frequency', 'Frequency Analysis'],
  ['amplitude', 'Amplitude Statistics'],
  ['batch', 'Batch Process'],
  ['diagnostics', 'Diagnostics'],
  ['favorites', 'Favorites'],
  ['history', 'History'],
  ['loudness', 'Match Loudness'],
  ['media', 'Media Browser'],
  ['metadata', 'Metadata'],
  ['phaseAnalysis', 'Phase Analysis'],
  ['phase', 'Phase Meter'],
  ['selection', 'Selection/View'],
  ['events', 'Events'],
  ['playlist', 'Playlist'],
  ['time', 'Time'],
  ['tools', 'Tools'],
  ['trackPanner', 'Track Panner'],
  ['tracks', 'Tracks'],
  ['transport', 'Transport'],
  ['zoom', 'Zoom'],
];

export const panelCommands: Command[] = [
  { id: 'window.maximize', label: 'Maximize Frame', run: ({ dock }) => dock?.toggleMaximize() },
  ...panels.map(
    ([id, label]): Command => ({
      id: `window.${id}`,
      label,
      enabled: (app) => app.panels.has(id),
      checked: ({ dock }) => dock?.isOpen(id),
      run({ dock }) {
        if (dock?.isVisible(id) && id !== 'editor') dock.closePanel(id);
        else dock?.openPanel(id);
      },
    }),
  ),
];
