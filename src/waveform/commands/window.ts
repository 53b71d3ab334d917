import type { Command } from '../../core/command';

/** Panel id, name in the Window menu and key. A panel that no feature has registered stays off. */
const panels: readonly [id: string, label: string, shortcut?: string][] = [
  ['editor', 'Editor', 'Alt+1'],
  ['mixer', 'Mixer', 'Alt+2'],
  ['properties', 'Properties', 'Alt+3'],
  ['assistant', 'Sound Assistant', 'Alt+4'],
  ['levels', 'Level Meters', 'Alt+7'],
  ['markers', 'Markers', 'Alt+8'],
  ['files', 'Files', 'Alt+9'],
  ['effects', 'Effects Rack', 'Alt+0'],
  ['frequency', 'Frequency Analysis', 'Alt+Z'],
  ['amplitude', 'Amplitude Statistics'],
  ['batch', 'Batch Process'],
  ['diagnostics', 'Diagnostics'],
  ['favorites', 'Favorites'],
  ['history', 'History'],
  ['loudness', 'Match Loudness', 'Alt+5'],
  ['media', 'Media Browser'],
  ['metadata', 'Metadata', 'Mod+P'],
  ['phaseAnalysis', 'Phase Analysis'],
  ['phase', 'Phase Meter', 'Alt+X'],
  ['selection', 'Selection/View', 'Alt+6'],
  ['events', 'Events'],
  ['playlist', 'Playlist'],
  ['time', 'Time'],
  ['tools', 'Tools'],
  ['trackPanner', 'Track Panner'],
  ['tracks', 'Tracks'],
  ['transport', 'Transport'],
  ['zoom', 'Zoom'],
];

export const windowCommands: Command[] = [
  {
    id: 'window.maximize',
    label: 'Maximize Frame',
    shortcut: '`',
    run: ({ dock }) => dock?.toggleMaximize(),
  },
  ...panels.map(
    ([id, label, shortcut]): Command => ({
      id: `window.${id}`,
      label,
      shortcut,
      enabled: (app) => app.panels.has(id),
      checked: ({ dock }) => dock?.isOpen(id),
      run({ dock }) {
        if (dock?.isVisible(id) && id !== 'editor') dock.closePanel(id);
        else dock?.openPanel(id);
      },
    }),
  ),
];
