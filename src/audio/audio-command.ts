import type { App } from '../core/app';
import { commandsOn } from '../core/document-command';
import { type AudioDocument, activeAudioDocument } from './audio-document';

const onAudio = commandsOn(activeAudioDocument);

/**
 * A command on the active audio document, off while there is none. It runs after the edits that were made before it,
 * unless it says that it has nothing to do with them.
 */
export const audioCommand: typeof onAudio = (command) => onAudio({ afterEdits: true, ...command });

/** For commands that take a while: during a recording into the file, it never stays as they have found it. */
export function holdsStill(document: AudioDocument, { recorder }: App): boolean {
  return recorder?.document !== document;
}

/** For commands that need a selection. */
export function hasSelection({ hasSelection }: AudioDocument): boolean {
  return hasSelection;
}
