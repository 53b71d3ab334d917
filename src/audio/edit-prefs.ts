import type { App } from '../core/app';
import { cosineCurve } from '../engine/mix/fade';

/** The length of the crossfade where Cut and Delete join the audio, in frames. */
export function deleteSmoothFrames(app: App, rate: number): number {
  return app.prefs.get('smoothDelete') ? crossfadeFrames(app.prefs.get('smoothDeleteMs'), rate) : 0;
}

/** The length of the crossfades at the edges of processed audio, in frames. */
export function editSmoothFrames(app: App, rate: number): number {
  return app.prefs.get('smoothEdits') ? crossfadeFrames(app.prefs.get('smoothEditsMs'), rate) : 0;
}

/** The default curve of new fades. */
export function defaultFadeCurveValue(app: App): number {
  const curve = app.prefs.get('defaultFadeCurve');
  return curve === 'cosine' ? cosineCurve : curve === 'log' ? 0.5 : 0;
}

function crossfadeFrames(ms: number, rate: number): number {
  return Math.round((ms / 1000) * rate);
}
