import type { App } from '../core/app';
import { filesMenu } from './files-menu';
import { createFilesPanel } from './files-panel';
import { createHistoryPanel, historyMenu } from './history-panel';
import { createLevelsPanel } from './levels-panel';
import { meterCommands, meterMenu } from './meter-commands';
import type { PlaylistPanel } from './playlist-panel';
import { createPropertiesPanel } from './properties-panel';
import { createSelectionPanel } from './selection-panel';

/** Registers the panels around the editor, and the commands of the level meter. */
export function registerEditorPanels(app: App): void {
  app.commands.register(meterCommands);
  app.registerPanel({
    id: 'files',
    title: 'Files',
    create: createFilesPanel,
    near: ['favorites', 'media'],
    menu: filesMenu,
  });
  app.registerPanel({
    id: 'history',
    title: 'History',
    create: createHistoryPanel,
    near: ['markers'],
    menu: historyMenu,
  });
  app.registerPanel({
    id: 'markers',
    title: 'Markers',
    create: async (app) => (await import('./markers-panel')).createMarkersPanel(app),
    near: ['effects', 'media'],
  });
  app.registerPanel({
    id: 'levels',
    title: 'Levels',
    label: 'Level Meters',
    create: createLevelsPanel,
    menu: () => meterMenu,
  });
  app.registerPanel({
    id: 'selection',
    title: 'Selection/View',
    create: createSelectionPanel,
    near: ['levels'],
  });
  app.registerPanel({
    id: 'properties',
    title: 'Properties',
    create: createPropertiesPanel,
    near: ['assistant'],
  });
  registerPlaylistPanel(app);
}

function registerPlaylistPanel(app: App): void {
  let panel: PlaylistPanel | undefined;
  app.registerPanel({
    id: 'playlist',
    title: 'Playlist',
    create: async () => (panel = (await import('./playlist-panel')).createPlaylistPanel(app)),
    near: ['history', 'markers'],
    menu: () => panel?.menu() ?? [],
  });
}
