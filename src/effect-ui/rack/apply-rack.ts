import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import { editSmoothFrames } from '../../audio/edit-prefs';
import { applyRendered } from '../../audio/long-edit';
import type { App } from '../../core/app';
import { isUserError, nullIfCancelled } from '../../core/command';
import { runWithProgress } from '../../core/ui/progress';
import { activeRackSlots, type EffectsRack, padRackSlots, rackIsActive } from '../../effects/rack/rack';
import { renderRack } from '../../effects/rack/render-rack';
import { missingRequirement, rejectEffect } from '../apply-effect';
import { confirmMissingImpulses } from '../needed-impulses';
import { storeRackForState } from './rack-history';
import { changeRackWithSound, getRack } from './rack-store';

declare module '../../core/services' {
  interface AppEvents {
    /** The rack of a file has been applied. `rack` is that from before it was emptied. */
    'rack-applied': [document: AudioDocument, rack: EffectsRack];
  }
}

/** Applies the active file's rack as one undo step, and empties it. Returns false if it was not applied. */
export async function applyEffectsRack(app: App): Promise<boolean> {
  const doc = activeAudioDocument(app);
  const rack = doc && getRack(doc);
  if (!rack || !rackIsActive(rack)) return false;
  const active = activeRackSlots(rack);
  for (const { definition } of active) {
    const problem = missingRequirement(doc, definition);
    if (problem) return rejectEffect(app, problem);
  }
  const effects = active.map(({ slot }) => slot.values);
  if (!(await confirmMissingImpulses(app, effects))) return false;
  const { state, channelMask: mask } = doc;
  const [start, end] = rack.process === 'file' ? [0, doc.length] : doc.editRange();
  const range = { start, end, mask, smooth: editSmoothFrames(app, state.sampleRate) };
  const after = await nullIfCancelled(
    runWithProgress('Applying Effects Rack', (signal, onProgress) =>
      renderRack({ rack, state, ...range, doc, signal, onProgress }),
    ),
  );
  if (!after) return false;
  // The rack is emptied together with the edit. Otherwise the processed sound would play through it again.
  const emptyRack = doc.on('change', ({ kind, label, before }) => {
    if (kind !== 'edit' || label !== 'Effects Rack' || before !== state) return;
    storeRackForState(doc, state);
    changeRackWithSound(app, doc, { ...getRack(doc), slots: padRackSlots([]) });
    storeRackForState(doc);
  });
  try {
    const rendered = { before: state, after, ...range, name: 'The rack' };
    if (!(await applyRendered(doc, 'Effects Rack', rendered))) return false;
  } catch (error) {
    if (isUserError(error)) return rejectEffect(app, error.message);
    throw error;
  } finally {
    emptyRack();
  }
  app.emit('rack-applied', doc, rack);
  app.setStatus('Effects Rack applied');
  return true;
}
