import { isNotRecording } from '../audio/audio-command';
import type { AudioDocument } from '../audio/audio-document';
import { editSmoothFrames } from '../audio/edit-prefs';
import { applyRendered } from '../audio/long-edit';
import type { App } from '../core/app';
import { isCancellation, isUserError } from '../core/command';
import { runWithProgress } from '../core/ui/progress';
import { renderEffect } from '../effects/apply/render-effect';
import { routeChannelMask } from '../effects/channel-route';
import type { EffectDefinition } from '../effects/definition';
import type { EffectValues } from '../effects/params';
import { normalizeValues } from '../effects/values';
import type { ChannelRoute } from '../engine/mix/chain';
import { confirmMissingImpulses } from './needed-impulses';
import { rememberValues } from './presets';

export interface AppliedEffect {
  /** The effect's id. */
  readonly effect: string;
  readonly values: EffectValues;
  readonly name: string;
  readonly doc: AudioDocument;
  /** The selection that it was applied to. */
  readonly before: readonly [start: number, end: number];
  readonly route: ChannelRoute | null;
}

declare module '../core/services' {
  interface AppEvents {
    'fx-applied': [applied: AppliedEffect];
  }
}

/** Applies an effect to the selection or the whole file as one undo step. Returns false if it was not applied. */
export async function applyEffect(
  app: App,
  doc: AudioDocument,
  def: EffectDefinition,
  given: EffectValues,
  route: ChannelRoute | null = null,
): Promise<boolean> {
  const { name } = def;
  const { state, hasSelection, selection, channelMask } = doc;
  const [start, end] = doc.editRange();
  const values = normalizeValues(def, given);
  // Stored first, so that they are still there after a failure.
  rememberValues(app.prefs, def, values);
  const problem = missingRequirement(doc, def);
  if (problem) return rejectEffect(app, problem);
  if (!isNotRecording(doc, app))
    return rejectEffect(app, `${name} can be applied when the recording has ended.`);

  if (!(await confirmMissingImpulses(app, [values]))) return false;

  const smooth = editSmoothFrames(app, state.sampleRate);
  const range = { start, end, smooth };
  const task = (signal: AbortSignal, onProgress: (fraction: number) => void) =>
    renderEffect({ def, values, state, mask: channelMask, route, ...range, doc, signal, onProgress });
  try {
    const { state: after } = await runWithProgress(`Applying ${name}`, task);
    const mask = route ? routeChannelMask(route, doc.channelCount, channelMask) : channelMask;
    const rendered = { before: state, after, ...range, mask, selected: hasSelection };
    if (!(await applyRendered(doc, name, rendered))) return false;
  } catch (error) {
    if (isUserError(error)) return rejectEffect(app, error.message);
    if (!isCancellation(error)) throw error;
    app.setStatus(`${name} cancelled`);
    return false;
  }

  const before = [selection.start, selection.end] as const;
  app.emit('fx-applied', { effect: def.id, values, name, doc, before, route });
  app.setStatus(`${name} applied`);
  return true;
}

/** Returns the reason why an effect can't be applied to a file yet, or null. */
export function missingRequirement(doc: AudioDocument, def: EffectDefinition): string | null {
  const { name, needsNoisePrint, needsSoundModel } = def;
  if (doc.length === 0) return 'There is no audio to process.';
  if (needsNoisePrint && !doc.noisePrint) {
    return `${name} needs a noise print. Select a stretch of noise only, then choose Capture Noise Print.`;
  }
  if (needsSoundModel && !doc.soundModel) {
    return `${name} needs a sound model. Select an example of the sound only, then choose Learn Sound Model.`;
  }
  return null;
}

/** Shows the reason why an effect was not applied. */
export function rejectEffect(app: App, reason: string): false {
  app.notify(reason, { error: true });
  return false;
}
