import { isNotRecording } from '../../audio/audio-command';
import type { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { announce } from '../../core/ui/toast';
import { recordSpectralEdit } from './edits';
import { healGap } from './gap-healing';
import { spectralHeal } from './masked-edit';
import { getSpectralSelection } from './selection';
import type { SpectralSelection } from './shapes';

const autoHealMaxSeconds = 4;

/** The delay of the progress dialog, which would interrupt quick strokes. */
const progressDelayMs = 1500;

/** Heals the area of a brush stroke. Strokes are queued, so that each one is applied to the result of those before. */
export function healSpot(app: App, document: AudioDocument, selection: SpectralSelection): Promise<void> {
  const healing = (document.pendingEdit ?? Promise.resolve())
    .then(() => healStroke(app, document, selection))
    .finally(() => {
      if (document.pendingEdit === healing) document.pendingEdit = undefined;
    });
  document.pendingEdit = healing;
  return healing;
}

async function healStroke(app: App, document: AudioDocument, selection: SpectralSelection): Promise<void> {
  if (!isNotRecording(document, app)) {
    app.notify('This file can be healed when the recording has ended.');
    return;
  }
  try {
    const changed = await recordSpectralEdit(
      document,
      'Spot Healing Brush',
      (state, options) => spectralHeal(state, selection, options),
      { delay: progressDelayMs },
    );
    if (changed) announce('Spot healing applied');
  } catch (error) {
    console.error('[spectral]', error);
    app.notify(failureText(error), { error: true });
  }
}

/** Reconstructs the spectral selection, or all frequencies of a short time selection. */
export async function autoHeal(document: AudioDocument, app: App): Promise<boolean | undefined> {
  const { selection, sampleRate } = document;
  const { start, end } = selection;
  const spectralSelection = getSpectralSelection(app, document);
  if (!spectralSelection && end - start > autoHealMaxSeconds * sampleRate) {
    app.notify(
      `Auto Heal works on selections up to ${autoHealMaxSeconds} seconds. Select a shorter range around the problem.`,
      { error: true },
    );
    return;
  }
  return recordSpectralEdit(document, 'Auto Heal', (state, options) =>
    spectralSelection ? spectralHeal(state, spectralSelection, options) : healGap(state, selection, options),
  );
}
