import type { App } from '../core/app';
import { cosineCurve } from '../engine/mix/fade';

/** How many frames Cut and Delete crossfade where the two sides meet. */
export function deleteSmoothFrames(app: App, rate: number): number {
  return app.prefs.get('smoothDelete') ? crossfadeFrames(app.prefs.get('smoothDeleteMs'), rate) : 0;
}

/** How many frames processed audio fades in and out at the edges of its range. */
export function editSmoothFrames(app: App, rate: number): number {
  return app.prefs.get('smoothEdits') ? crossfadeFrames(app.prefs.get('smoothEditsMs'), rate) : 0;
}

/** The curve value with which new fades start. */
export function defaultFadeCurveValue(app: App): number {
  const curve = app.prefs.get('defaultFadeCurve');
  return curve === 'cosine' ? cosineCurve : curve === 'log' ? 0.5 : 0;
}

function crossfadeFrames(ms: number, rate: number): number {
  return Math.round((ms / 1000) * rate);
}
