import type { App } from '../core/app';
import { registerBatch } from './batch/registration';

/** Everything that measures and works through lists of files. Each part attaches itself. */
export function registerAnalysis(app: App): void {
  for (const register of parts) register(app);
}

const parts: readonly ((app: App) => void)[] = [registerBatch];
