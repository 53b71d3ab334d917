import type { App } from '../core/app';
import { inOutPointCommands } from './commands/in-out-points';
import { markerCommands } from './commands/markers';
import { playheadCommands } from './commands/playhead';
import { viewCommands } from './commands/view';
import { trackMarkerSelection } from './marker-selection';

/** Registers the commands for navigation, zoom and markers, for all editors. */
export function registerTimeline(app: App): void {
  app.commands.register([...playheadCommands, ...inOutPointCommands, ...viewCommands, ...markerCommands]);
  trackMarkerSelection(app);
}
