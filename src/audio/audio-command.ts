import type { App } from '../core/app';
import { commandFactoryFor } from '../core/document-command';
import { type AudioDocument, activeAudioDocument } from './audio-document';

const onAudio = commandFactoryFor(activeAudioDocument);

/**
 * A command on the active audio document, disabled while there is none. By default it waits for edits that are under
 * way.
 */
export const audioCommand: typeof onAudio = (command) => onAudio({ afterEdits: true, ...command });

/** Whether no recording into the document is running, which would change it while a long command works. */
export function isNotRecording(document: AudioDocument, { recorder }: App): boolean {
  return recorder?.document !== document;
}

export function hasSelection({ hasSelection }: AudioDocument): boolean {
  return hasSelection;
}
