import type { App } from '../core/app';
import { registerBatch } from './batch/registration';
import { registerDiagnostics } from './diagnostics/registration';
import { registerMatchLoudness } from './loudness/registration';
import { registerAnalysisPanels } from './panels';

/** Everything that measures and works through lists of files. Each part attaches itself. */
export function registerAnalysis(app: App): void {
  for (const register of parts) register(app);
}

const parts: readonly ((app: App) => void)[] = [
  registerAnalysisPanels,
  registerBatch,
  registerMatchLoudness,
  registerDiagnostics,
];
