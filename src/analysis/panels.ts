/*
 * Registers four analysis panels, the menu of the phase meter and the two scan commands. The code
 * of a panel is imported when the panel is created, which keeps it out of the startup.
 * `PhaseMeterPanel` is imported as a type for the same reason, since a type import loads nothing
 * at run time.
 */
import type { App } from '../core/app';
import type { PhaseMeterPanel } from './phase/phase-meter';
import { scanAmplitude, scanFrequency } from './scan-commands';

/** Registers the panels that measure files and playback. */
export function registerAnalysisPanels(app: App): void {
  app.registerPanel({
    id: 'frequency',
    title: 'Frequency Analysis',
    create: async (app) => (await import('./frequency/panel')).createFrequencyPanel(app),
    near: ['levels', 'selection'],
  });
  app.registerPanel({
    id: 'amplitude',
    title: 'Amplitude Statistics',
    create: async (app) => (await import('./amplitude/panel')).createAmplitudePanel(app),
    near: ['history', 'markers', 'properties'],
  });
  app.registerPanel({
    id: 'phaseAnalysis',
    title: 'Phase Analysis',
    create: async (app) => (await import('./phase/phase-analysis')).createPhaseAnalysisPanel(app),
    near: ['phase', 'frequency', 'levels'],
  });
  app.registerPanel({
    id: 'phase',
    title: 'Phase Meter',
    create: async (app) => (await import('./phase/phase-meter')).createPhaseMeterPanel(app),
    near: ['levels', 'selection'],
    menu: ({ dock }) => [
      {
        label: 'Reset Indicators',
        // The dock or the instance can be undefined, and then the menu item does nothing. The cast
        // is needed because `resetHold` isn't part of a general panel instance.
        run: () => (dock?.instances.get('phase') as PhaseMeterPanel | undefined)?.resetHold(),
      },
    ],
  });
  app.commands.register([scanFrequency, scanAmplitude]);
}
