import type { Prefs } from '../../core/prefs';
import { recordOf, shapeOf } from '../../core/setting-validators';
import { type ControlMappings, learnActions } from './learned-controls';

export interface ControlSurfaceSettings {
  readonly enabled: boolean;
  /** The id of a port. Empty: the first available one. */
  readonly input: string;
  /** The id of the port for lights and motor faders. Empty: none. */
  readonly output: string;
  /** "mcu" for the common protocol of mixer controllers. Any other value: the learned mappings. */
  readonly protocol: string;
  readonly mappings: ControlMappings;
}

/**
 * Reads the settings without mappings to unknown actions. Otherwise, an imported settings file could map a control to
 * any command.
 */
export function readControlSurfaceSettings(prefs: Prefs): ControlSurfaceSettings {
  const settings = prefs.get('controlSurface');
  const mappings = Object.entries(recordOf(shapeOf(''))(settings.mappings) ?? {});
  const known = mappings.filter(([, action]) => learnActions.some(([id]) => id === action));
  return { ...settings, mappings: Object.fromEntries(known) };
}
