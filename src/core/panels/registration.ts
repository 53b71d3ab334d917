import type { App } from '../app';
import { installEventLog } from '../events/event-log';
import type { EventsPanel } from '../events/events-panel';
import { timeFormatMenuItems } from '../time-format-commands';
import { registerIcons } from '../ui/icons';
import type { MenuEntry } from '../ui/menu-items';
import { createToolsPanel, createTransportPanel, createZoomPanel } from './button-panels';
import { createTimePanel } from './time-panel';

const frequencyAxis =
  '<path d="M4 3v18M4 6h3M4 12h3M4 18h3"/><circle cx="14.5" cy="11" r="5.5"/><path d="m18.5 15 3 3"/>';

/** Registers the small panels with controls of the toolbar and the transport bar, and starts the event log. */
export function registerWorkspacePanels(app: App): void {
  registerIcons({
    'zoom-in-freq': `${frequencyAxis}<path d="M14.5 8.7v4.6M12.2 11h4.6"/>`,
    'zoom-out-freq': `${frequencyAxis}<path d="M12.2 11h4.6"/>`,
  });
  installEventLog(app);
  app.registerPanel({
    id: 'time',
    title: 'Time',
    create: createTimePanel,
    near: ['selection', 'levels'],
    menu: (app) => timeFormatMenuItems(app) as MenuEntry[],
  });
  app.registerPanel({
    id: 'zoom',
    title: 'Zoom',
    create: createZoomPanel,
    near: ['selection', 'levels'],
    menu: () => [
      ...['view.zoomPreset1', 'view.zoomPreset2', 'view.zoomPreset3', '-'],
      ...['view.saveZoom1', 'view.saveZoom2', 'view.saveZoom3'],
    ],
  });
  app.registerPanel({
    id: 'transport',
    title: 'Transport',
    create: createTransportPanel,
    near: ['levels', 'selection'],
    menu: () => ['transport.loop', 'transport.skipSelection'],
  });
  app.registerPanel({
    id: 'tools',
    title: 'Tools',
    create: createToolsPanel,
    near: ['properties', 'history'],
  });
  registerEventsPanel(app);
}

function registerEventsPanel(app: App): void {
  let panel: EventsPanel | undefined;
  app.registerPanel({
    id: 'events',
    title: 'Events',
    create: async () => (panel = (await import('../events/events-panel')).createEventsPanel(app)),
    near: ['history', 'markers'],
    menu: ({ eventLog }) => [
      { label: 'Delete Selected Events', enabled: panel?.hasSelection, run: () => panel?.deleteSelected() },
      { label: 'Clear All', enabled: eventLog!.entries.length > 0, run: () => eventLog!.clear() },
    ],
  });
}
