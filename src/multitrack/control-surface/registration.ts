import type { App } from '../../core/app';
import { type PreferenceExtension, preferenceSections } from '../../core/prefs/preference-section';
import { ControlSurface } from './control-surface';
import { buildControlSurfaceSection } from './preferences-section';

/** Registers the MIDI control surface and its settings. It connects when it is enabled. */
export function registerControlSurface(app: App): void {
  const surface = new ControlSurface(app);
  app.controlSurface = surface;
  preferenceSections.add(controlSurfaceSection);
  const showState = () => surface.requestFeedback();
  for (const event of ['transport', 'active', 'doc-change'] as const) app.on(event, showState);
  // Motor faders follow the automation during playback.
  app.engine.on('meters', showState);
  app.on('prefs', (key) => {
    if (key === 'controlSurface') void surface.connect();
    if (key === 'loop') showState();
  });
  void surface.connect();
}

const controlSurfaceSection: PreferenceExtension = {
  category: 'controlSurface',
  title: '',
  keywords: 'control surface midi controller hardware mixer faders mappings learn',
  keys: ['controlSurface'],
  build: (app, signal) => buildControlSurfaceSection(app, app.controlSurface!, signal),
};
