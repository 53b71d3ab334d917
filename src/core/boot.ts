import { AudioEngine } from '../engine/engine';
import { App } from './app';

/** Features attach themselves in this order; a later command of the same id replaces the earlier one. */
export const bootRegistrations: readonly ((app: App) => void)[] = [];

/** Makes the App, lets every feature attach, and mounts the window. Runs once. */
export function boot(): App {
  const app = new App(new AudioEngine());
  for (const register of bootRegistrations) register(app);
  app.setStatus(`Launched in ${(performance.now() / 1000).toFixed(2)} seconds`);
  return app;
}
