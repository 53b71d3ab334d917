import type { App } from '../core/app';

/** Everything that measures and works through lists of files. Each part attaches itself. */
export function registerAnalysis(app: App): void {
  for (const register of parts) register(app);
}

const parts: readonly ((app: App) => void)[] = [];
