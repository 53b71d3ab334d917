import type { App } from '../core/app';
import { createAmplitudePanel } from './amplitude/panel';
import { createFrequencyPanel } from './frequency/panel';
import { createPhaseAnalysisPanel } from './phase/phase-analysis';
import { createPhaseMeterPanel, type PhaseMeterPanel } from './phase/phase-meter';
import { scanAmplitude, scanFrequency } from './scan-commands';

/** Registers the panels that measure audio and what plays. */
export function registerAnalysisPanels(app: App): void {
  app.registerPanel({
    id: 'frequency',
    title: 'Frequency Analysis',
    create: createFrequencyPanel,
    near: ['levels', 'selection'],
  });
  app.registerPanel({
    id: 'amplitude',
    title: 'Amplitude Statistics',
    create: createAmplitudePanel,
    near: ['history', 'markers', 'properties'],
  });
  app.registerPanel({
    id: 'phaseAnalysis',
    title: 'Phase Analysis',
    create: createPhaseAnalysisPanel,
    near: ['phase', 'frequency', 'levels'],
  });
  app.registerPanel({
    id: 'phase',
    title: 'Phase Meter',
    create: createPhaseMeterPanel,
    near: ['levels', 'selection'],
    menu: ({ dock }) => [
      {
        label: 'Reset Indicators',
        run: () => (dock?.instances.get('phase') as PhaseMeterPanel | undefined)?.resetHold(),
      },
    ],
  });
  app.commands.register([scanFrequency, scanAmplitude]);
}
