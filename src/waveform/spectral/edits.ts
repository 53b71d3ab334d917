import type { AudioDocument } from '../../audio/audio-document';
import { type AudioState, changesSamplesInPlace } from '../../audio/state';
import type { App } from '../../core/app';
import { nullIfCancelled } from '../../core/command';
import { conflictError } from '../../core/documents/timeline-document';
import { type ProgressOptions, runWithProgress } from '../../core/ui/progress';
import type { SpectralEditOptions } from './masked-edit';
import { getSpectralSelection } from './selection';
import type { SpectralSelection } from './shapes';

/**
 * Records an edit that is already restricted to the spectral selection, as one undo step. Resolves to false if it was
 * cancelled or changed nothing. Markers may change during the edit.
 */
export async function recordSpectralEdit(
  document: AudioDocument,
  label: string,
  edit: (state: AudioState, options: SpectralEditOptions) => Promise<AudioState>,
  progress?: ProgressOptions,
): Promise<boolean> {
  const { state } = document;
  const edited = await runEdit(label, (options) => edit(state, options), progress);
  if (!edited || edited === state) return false;
  if (document.state.channels !== state.channels) throw conflictError(label);
  return document.record(label, { ...document.state, channels: edited.channels });
}

/** Restricts all edits of the document to its spectral selection. If that fails, the edit is rejected. */
export function restrictEdits(app: App, document: AudioDocument): void {
  document.filters.push(({ label, before, after }) => {
    const selection = getSpectralSelection(app, document);
    return selection && changesSamplesInPlace(before, after)
      ? restrictEdit(app, label, before, after, selection)
      : after;
  });
}

async function restrictEdit(
  app: App,
  label: string,
  before: AudioState,
  after: AudioState,
  selection: SpectralSelection,
): Promise<AudioState | null> {
  try {
    return await runEdit(label, async (options) => {
      const { restrictEditToSpectralSelection } = await import('./masked-edit');
      return restrictEditToSpectralSelection(before, after, selection, options);
    });
  } catch (error) {
    console.error('[spectral] could not restrict the edit to the selection', error);
    app.notify(`${label} could not be kept to the selected frequencies. Nothing was changed.`, {
      error: true,
    });
    return null;
  }
}

/** Runs an edit with a progress dialog. Null: cancelled. */
function runEdit(
  label: string,
  edit: (options: SpectralEditOptions) => Promise<AudioState>,
  progress?: ProgressOptions,
): Promise<AudioState | null> {
  const task = (signal: AbortSignal, onProgress: (fraction: number) => void) => edit({ signal, onProgress });
  return nullIfCancelled(runWithProgress(label, task, progress));
}
