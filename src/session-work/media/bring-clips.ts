import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import { newId } from '../../core/documents/new-id';
import { isSession } from '../../core/session';
import type { PlayedAudio } from '../../session/assistant/settings';
import type { SessionDocument } from '../../session/document';
import type { PoolSource } from '../../session/pool';
import type { CopiedClip, SessionClipboard } from './clipboard';

/** Where a session has stored its media is of no use to another one, unless they are still to be found there. */
export function unsaved(source: PoolSource): PoolSource {
  if (source.channels.length === 0) return source;
  return { ...source, stored: undefined };
}

/** Adds the clips' audio to the session. What it has under the same id may be another take of it: both stay. */
export function bringClips(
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
    // A render is named after what it was made from.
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

/** The copied audio as its session plays it by now: its files may have been edited since, or closed without saving. */
function latestSources(app: App, { sessionId, pool }: SessionClipboard): PoolSource[] {
  const session = app.documents.filter(isSession).find(({ id }) => id === sessionId);
  return [...pool.values()].map((source) => {
    const latest = session?.pool.get(source.id);
    return latest ? unsaved(latest) : source;
  });
}

/** That of the source which has the same audio, if there is one. */
function idInSession({ pool }: SessionDocument, { id, docId, channels }: PoolSource): string {
  const isSame = (other: PoolSource) => other.docId === docId && (docId || other.channels === channels);
  return [...pool.values()].find(isSame)?.id ?? (pool.has(id) ? newId('src') : id);
}

/** The clip with other ids for all that it is made from. */
function withSources(clip: CopiedClip, idOf: (id: string) => string): CopiedClip {
  const renamed = <Part extends { sourceId: string }>(part: Part): Part => ({
    ...part,
    sourceId: idOf(part.sourceId),
  });
  const renamedAll = <Played extends PlayedAudio>(played: Played): Played => ({
    ...renamed(played),
    stretch: played.stretch && renamed(played.stretch),
    remix: played.remix && renamed(played.remix),
  });
  const { soundAssistant } = clip;
  const { duration } = soundAssistant ?? {};
  return {
    ...renamedAll(clip),
    soundAssistant:
      soundAssistant && duration?.orig
        ? { ...soundAssistant, duration: { ...duration, orig: renamedAll(duration.orig) } }
        : soundAssistant,
  };
}
