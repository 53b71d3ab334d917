import { clipEnd } from '../queries';
import { type Clip, createClip, createSessionState, type SessionState, type Track } from '../records';

/** A session with clips by id. Default tracks: "one" and "two". */
export function sessionWith(
  clips: Record<string, Partial<Clip> & { span: [start: number, end: number] }>,
  tracks: Partial<Track>[] = [{ id: 'one' }, { id: 'two' }],
): SessionState {
  const made = Object.entries(clips).map(
    ([
      id,
      {
        span: [start, end],
        ...clip
      },
    ]) => createClip({ trackId: 'one', sourceId: 'take', ...clip, id, start, length: end - start }),
  );
  return { ...createSessionState({ template: tracks }), clips: made };
}

/** The spans and tracks of clips, such as "a 0-100 one". Clips that are not in `before` are called "new". */
export function places(before: SessionState, { clips }: SessionState): string[] {
  const known = new Set(before.clips.map(({ id }) => id));
  return clips.map((clip) => {
    const name = known.has(clip.id) ? clip.id : 'new';
    return `${name} ${clip.start}-${clipEnd(clip)} ${clip.trackId}`;
  });
}
