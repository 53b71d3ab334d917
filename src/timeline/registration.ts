import type { App } from '../core/app';
import { inOutPointCommands } from './commands/in-out-points';
import { markerCommands } from './commands/markers';
import { playheadCommands } from './commands/playhead';
import { viewCommands } from './commands/view';

/** Attaches the commands by which people move through time, in every editor. */
export function registerTimeline({ commands }: App): void {
  commands.register([...playheadCommands, ...inOutPointCommands, ...viewCommands, ...markerCommands]);
}
