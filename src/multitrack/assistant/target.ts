import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { isSession } from '../../core/session';
import { clipAssistantSettings } from '../../session/assistant/clips';
import { normalizeAssistantSettings } from '../../session/assistant/read';
import type { AudioType, SoundAssistantSettings } from '../../session/assistant/settings';
import type { SessionDocument } from '../../session/document';
import type { Clip } from '../../session/records';

export interface ClipsTarget {
  readonly mode: 'session';
  readonly doc: SessionDocument;
  /** The selected clips, sorted by start. */
  readonly clips: readonly Clip[];
  readonly ids: readonly string[];
  /** The type of all clips. Null: they have none, or different ones. */
  readonly type: AudioType | null;
  readonly mixed: boolean;
  /** The clip whose values are displayed. */
  readonly firstClip: Clip;
  readonly settings: SoundAssistantSettings | null;
}

export interface FileTarget {
  readonly mode: 'file';
  readonly doc: AudioDocument;
  readonly type: AudioType | null;
  readonly settings: SoundAssistantSettings | null;
}

/** The clips or the file that the Sound Assistant edits. */
export type AssistantTarget =
  | { readonly mode: 'none' }
  | { readonly mode: 'session-empty'; readonly doc: SessionDocument }
  | ClipsTarget
  | FileTarget;

export function assistantTarget({ active: doc }: App): AssistantTarget {
  if (doc instanceof AudioDocument) {
    const settings = fileAssistantSettings(doc);
    return { mode: 'file', doc, type: settings?.type ?? null, settings };
  }
  if (!isSession(doc)) return { mode: 'none' };
  const clips = doc.clipSelection;
  if (clips.length === 0) return { mode: 'session-empty', doc };
  const [firstClip] = clips;
  const ids = clips.map(({ id }) => id);
  const mixed = clips.some(({ soundAssistant }) => soundAssistant?.type !== firstClip.soundAssistant?.type);
  const settings = mixed ? null : clipAssistantSettings(firstClip);
  return { mode: 'session', doc, clips, ids, type: settings?.type ?? null, mixed, firstClip, settings };
}

/** The settings of open files. They are not saved. */
const fileSettings = new WeakMap<AudioDocument, SoundAssistantSettings>();

export function fileAssistantSettings(doc: AudioDocument): SoundAssistantSettings | null {
  return fileSettings.get(doc) ?? null;
}

/** Null: removes the settings. */
export function setFileAssistantSettings(doc: AudioDocument, settings: SoundAssistantSettings | null): void {
  const normalized = normalizeAssistantSettings(settings);
  if (normalized) fileSettings.set(doc, normalized);
  else fileSettings.delete(doc);
}
