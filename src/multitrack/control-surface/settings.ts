import type { Prefs } from '../../core/prefs';
import { like, recordOf } from '../../core/setting-shape';
import type { ControlMappings } from './learned-controls';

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

export function readControlSurfaceSettings(prefs: Prefs): ControlSurfaceSettings {
  const settings = prefs.get('controlSurface');
  return { ...settings, mappings: recordOf(like(''))(settings.mappings) ?? {} };
}
