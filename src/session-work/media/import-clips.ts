import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import { newId } from '../../core/documents/new-id';
import { isSession } from '../../core/session';
import type { PlayedAudio } from '../../session/assistant/settings';
import type { SessionDocument } from '../../session/document';
import type { PoolSource } from '../../session/pool';
import type { CopiedClip, SessionClipboard } from './clipboard';

/**
 * Removes the reference to the stored file of a source, which is only valid in its own session. Missing media keep it,
 * since they may be found there.
 */
export function withoutStoredFile(source: PoolSource): PoolSource {
  if (source.channels.length === 0) return source;
  return { ...source, stored: undefined };
}

/** Adds the audio of copied clips to the session. If a source with the same id has other audio, both are kept. */
export function importClips(
  app: App,
  session: SessionDocument,
  clipboard: SessionClipboard,
): readonly CopiedClip[] {
  if (clipboard.sampleRate !== session.sampleRate) {
    throw new UserError('Clips copied from a session at another sample rate cannot be pasted here.');
  }
  if (clipboard.sessionId === session.id) return clipboard.clips;
  const sources = latestSources(app, clipboard);
  const originals = sources.filter(({ derived }) => !derived);
  const ids = new Map(originals.map((source) => [source.id, idInSession(session, source)]));
  const idOf = (id: string) => ids.get(id) ?? id;
  for (const { id, derived } of sources) {
    // The id of a render contains that of its original.
    if (derived)
      ids.set(
        id,
        id.replace(derived.from, () => idOf(derived.from)),
      );
  }
  for (const source of sources) {
    const { derived } = source;
    const id = idOf(source.id);
    if (session.pool.has(id)) continue;
    session.addSource({
      ...source,
      id,
      ...(derived && { derived: { ...derived, from: idOf(derived.from) } }),
    });
  }
  return clipboard.clips.map((clip) => withSources(clip, idOf));
}

/**
 * The copied sources with the current audio of their session: the files may have been edited since, or closed without
 * saving.
 */
function latestSources(app: App, { sessionId, pool }: SessionClipboard): PoolSource[] {
  const session = app.documents.filter(isSession).find(({ id }) => id === sessionId);
  return [...pool.values()].map((source) => {
    const latest = session?.pool.get(source.id);
    return latest ? withoutStoredFile(latest) : source;
  });
}

/** The id of the source with the same audio, or else a free one. */
function idInSession({ pool }: SessionDocument, { id, docId, channels }: PoolSource): string {
  const isSame = (other: PoolSource) => other.docId === docId && (docId || other.channels === channels);
  return [...pool.values()].find(isSame)?.id ?? (pool.has(id) ? newId('src') : id);
}

/** Replaces the ids of all sources of a clip. */
function withSources(clip: CopiedClip, idOf: (id: string) => string): CopiedClip {
  const withNewId = <Part extends { sourceId: string }>(part: Part): Part => ({
    ...part,
    sourceId: idOf(part.sourceId),
  });
  const withNewIds = <Played extends PlayedAudio>(played: Played): Played => ({
    ...withNewId(played),
    stretch: played.stretch && withNewId(played.stretch),
    remix: played.remix && withNewId(played.remix),
  });
  const { soundAssistant } = clip;
  const { duration } = soundAssistant ?? {};
  return {
    ...withNewIds(clip),
    soundAssistant:
      soundAssistant && duration?.orig
        ? { ...soundAssistant, duration: { ...duration, orig: withNewIds(duration.orig) } }
        : soundAssistant,
  };
}
