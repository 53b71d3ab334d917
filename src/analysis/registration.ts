import type { App } from '../core/app';
import { registerBatch } from './batch/registration';
import { registerDiagnostics } from './diagnostics/registration';
import { registerMatchLoudness } from './loudness/registration';
import { registerAnalysisPanels } from './panels';

/** Registers the analysis panels, batch processing, loudness matching and diagnostics. */
export function registerAnalysis(app: App): void {
  for (const register of parts) register(app);
}

const parts: readonly ((app: App) => void)[] = [
  registerAnalysisPanels,
  registerBatch,
  registerMatchLoudness,
  registerDiagnostics,
];
