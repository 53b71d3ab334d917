import type { App } from '../core/app';

/** Common options of long-running work. */
export interface WorkOptions {
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Reports progress in the status bar in steps of `step` percent. The caller reports the end. */
export function reportProgress(app: App, label: string, step = 10): (fraction: number) => void {
  let reported = 0;
  return (fraction) => {
    const percent = Math.floor(fraction * (100 / step)) * step;
    if (percent <= reported || percent >= 100) return;
    reported = percent;
    app.setStatus(`${label} ${percent}%`, { temporary: true });
  };
}
