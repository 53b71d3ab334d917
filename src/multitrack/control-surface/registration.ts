import type { App } from '../../core/app';
import '../../core/prefs/preference-section';
import { ControlSurface } from './control-surface';
import { buildControlSurfaceSection } from './preferences-section';

/** Attaches the MIDI control surface, which connects by itself when it is turned on, and its settings. */
export function registerControlSurface(app: App): void {
  const surface = new ControlSurface(app);
  app.controlSurface = surface;
  app.preferenceSections ??= [];
  app.preferenceSections.push({
    category: 'controlSurface',
    title: '',
    keywords: 'control surface midi controller hardware mixer faders mappings learn',
    keys: ['controlSurface'],
    build: (_, shown) => buildControlSurfaceSection(app, surface, shown),
  });
  const showState = () => surface.requestFeedback();
  for (const event of ['transport', 'active', 'doc-change'] as const) app.on(event, showState);
  app.on('prefs', (key) => {
    if (key === 'controlSurface') void surface.connect();
    if (key === 'loop') showState();
  });
  void surface.connect();
}
