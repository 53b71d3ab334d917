import type { Prefs } from '../../core/prefs';
import { recordOf, shapeOf } from '../../core/setting-validators';
import { type ControlMappings, learnActions } from './learned-controls';

export interface ControlSurfaceSettings {
  readonly enabled: boolean;
  /** A port's id. Empty: the first one. */
  readonly input: string;
  /** Where lights and motor faders listen. Empty: nowhere. */
  readonly output: string;
  /** "mcu" for the common layout of mixer controllers. All else goes by the mappings. */
  readonly protocol: string;
  readonly mappings: ControlMappings;
}

/** Leaves out mappings to what cannot be learned: a settings file could have a control run any command. */
export function readControlSurfaceSettings(prefs: Prefs): ControlSurfaceSettings {
  const settings = prefs.get('controlSurface');
  const mappings = Object.entries(recordOf(shapeOf(''))(settings.mappings) ?? {});
  const known = mappings.filter(([, action]) => learnActions.some(([id]) => id === action));
  return { ...settings, mappings: Object.fromEntries(known) };
}
