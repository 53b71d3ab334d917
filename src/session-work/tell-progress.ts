import type { App } from '../core/app';

/** What work that takes a while is given by whoever asks for it. */
export interface WorkOptions {
  signal?: AbortSignal;
  onProgress?(fraction: number): void;
}

/** Tells in the status bar how far work is, every `step` percent. That it is done, the work says itself. */
export function tellProgress(app: App, label: string, step = 10): (fraction: number) => void {
  let told = 0;
  return (fraction) => {
    const percent = Math.floor(fraction * (100 / step)) * step;
    if (percent <= told || percent >= 100) return;
    told = percent;
    app.setStatus(`${label} ${percent}%`, { temporary: true });
  };
}
