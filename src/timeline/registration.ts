import type { App } from '../core/app';
import { inOutPointCommands } from './commands/in-out-points';
import { markerCommands } from './commands/markers';
import { playheadCommands } from './commands/playhead';
import { viewCommands } from './commands/view';
import { followMarkerSelection } from './marker-selection';

/** Attaches the commands by which people move through time, in every editor. */
export function registerTimeline(app: App): void {
  app.commands.register([...playheadCommands, ...inOutPointCommands, ...viewCommands, ...markerCommands]);
  followMarkerSelection(app);
}
