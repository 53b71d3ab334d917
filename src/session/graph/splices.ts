import type { FrameSpan } from '../../core/frame-spans';
import { lowerBound } from '../../core/lower-bound';
import type { OverlapFade, SpliceFade } from '../../engine/mix/graph';
import { clipEnd } from '../queries';
import type { Clip, ClipEdge } from '../records';

/** Long enough to avoid clicks, short enough to keep transients. */
const spliceFadeSeconds = 0.002;

/** An unmuted clip whose media is available. */
export interface PlayedClip {
  readonly clip: Clip;
  /** The audible parts. */
  readonly parts: readonly FrameSpan[];
  /** The source and its position on the timeline. Equal for the pieces of a split clip. */
  readonly alignment: string;
  /**
   * Identifies the sound at each edge; null for silence. A clip continues another one if its start equals the end of
   * that.
   */
  readonly edgeSounds: Readonly<Record<ClipEdge, string | null>>;
  /** The fades that clips above this one cause. */
  readonly overlapFades?: readonly OverlapFade[];
  /** The frames of its source that could play before its start. Limited by the source and by a fade in that was cut. */
  readonly framesBefore: number;
  /** Whether its source has a click right before or after a frame of the timeline. */
  readonly hasClick: (frame: number, side: 'before' | 'after') => boolean;
}

/** A range of the timeline in which a clip plays. */
export interface PlayedSpan {
  readonly clip: Clip;
  readonly start: number;
  readonly end: number;
  readonly spliceFade?: SpliceFade;
}

/**
 * Returns the spans in which clips play, with short crossfades at the splices. A clip that starts or ends on top of
 * another one, such as a phrase that was recorded again, would interrupt the waveform and click. So the lower clip
 * continues below that edge for 2 ms, and the two crossfade. The same applies where the level changes between the
 * halves of a split clip, and between adjacent clips that do not continue each other, as after time was deleted. The
 * result does not depend on how clips are split.
 */
export function playedSpans(clips: readonly PlayedClip[], rate: number): PlayedSpan[] {
  const sounds = groupContinuousClips(clips);
  const changes = findChanges(sounds);
  const maxFadeFrames = Math.round(spliceFadeSeconds * rate);
  for (const [index, { frame, starting, ending }] of changes.entries()) {
    if (starting.length === 0 || ending.length === 0) continue;
    const [before, next] = [changes[index - 1], changes[index + 1]];
    const maxFrames = (other?: Change) =>
      other ? Math.min(maxFadeFrames, Math.floor(Math.abs(other.frame - frame) / 2)) : maxFadeFrames;
    const [start, end] = [frame - maxFrames(before), frame + maxFrames(next)];
    const isCrossfaded =
      crossfadeUnderEdge(ending, starting, frame, end, start) ||
      crossfadeUnderEdge(starting, ending, frame, start, end) ||
      crossfadeContinuations(ending, starting, frame, end);
    if (!isCrossfaded) crossfadeAdjacentClips(ending, starting, frame, start, end);
  }
  return sounds.flatMap(({ audible, spliceFades, extensions }) => [
    ...splitAtFades(audible, spliceFades),
    ...extensions,
  ]);
}

/** Adjacent clips that continue each other, such as the pieces of a split clip. */
interface ContinuousSound {
  readonly alignment: string;
  /** Sorted by start. */
  readonly clips: PlayedClip[];
  readonly starts: number[];
  /** For each clip, the latest end of it and all earlier ones. */
  readonly latestEnds: number[];
  /** The audible parts of the clips. */
  readonly audible: PlayedSpan[];
  /** The clips that stop being audible, by the frame at which they stop. */
  readonly ends: Map<number, Clip>;
  /** Frames at which the fade for a clip above reaches silence. */
  readonly silentFrames: Set<number>;
  /** Frames at which the level would jump, since a clip above was cut within a fade. */
  readonly levelJumps: Map<number, 'starting' | 'ending'>;
  /** The fades of the audible parts, in order. */
  readonly spliceFades: SpliceFade[];
  /** The spans in which the sound continues below other clips or beyond its own edges. */
  readonly extensions: PlayedSpan[];
}

function groupContinuousClips(clips: readonly PlayedClip[]): ContinuousSound[] {
  const sounds = new Map<PlayedClip, ContinuousSound>();
  /** The clips by the sound at their ends. Pieces of copies that lie on top of each other are matched in order. */
  const endings = new Map<string | null, PlayedClip[]>();
  for (const played of clips) {
    const { out } = played.edgeSounds;
    if (out === null) continue;
    const list = endings.get(out);
    if (list) list.push(played);
    else endings.set(out, [played]);
  }
  const byStart = clips.toSorted((a, b) => a.clip.start - b.clip.start);
  for (const played of byStart) {
    const { clip, parts, alignment, edgeSounds, overlapFades = [] } = played;
    const before = endings.get(edgeSounds.in)?.shift();
    const sound: ContinuousSound = (before && sounds.get(before)) ?? {
      alignment,
      clips: [],
      starts: [],
      latestEnds: [],
      audible: [],
      ends: new Map(),
      silentFrames: new Set(),
      levelJumps: new Map(),
      spliceFades: [],
      extensions: [],
    };
    sounds.set(played, sound);
    sound.clips.push(played);
    sound.starts.push(clip.start);
    sound.latestEnds.push(Math.max(clipEnd(clip), sound.latestEnds.at(-1) ?? 0));
    for (const [start, end] of parts) {
      sound.audible.push({ clip, start, end });
      if (end < clipEnd(clip) || edgeSounds.out !== null) sound.ends.set(end, clip);
    }
    for (const fade of overlapFades) {
      sound.silentFrames.add(fade.silent);
      toggleLevelJump(sound, played, fade, 'start');
      toggleLevelJump(sound, played, fade, 'end');
    }
  }
  return [...new Set(sounds.values())];
}

function toggleLevelJump(
  { levelJumps }: ContinuousSound,
  { parts }: PlayedClip,
  fade: OverlapFade,
  edge: 'start' | 'end',
): void {
  const frame = fade[edge];
  if (frame === fade.silent || frame === fade.full) return;
  if (!parts.some(([start, end]) => start < frame && end > frame)) return;
  // Where one clip above continues another one, the two jumps cancel out.
  if (!levelJumps.delete(frame)) levelJumps.set(frame, edge === 'start' ? 'ending' : 'starting');
}

/** A frame at which sounds start or end. Those that fade to or from silence there are left out. */
interface Change {
  readonly frame: number;
  readonly starting: ContinuousSound[];
  readonly ending: ContinuousSound[];
}

function findChanges(sounds: readonly ContinuousSound[]): Change[] {
  const changes = new Map<number, Change>();
  const addChange = (frame: number, side: 'starting' | 'ending', sound: ContinuousSound) => {
    let change = changes.get(frame);
    if (!change) changes.set(frame, (change = { frame, starting: [], ending: [] }));
    if (!sound.silentFrames.has(frame)) change[side].push(sound);
  };
  for (const sound of sounds) {
    const starts = new Set(sound.audible.map(({ start }) => start));
    const ends = new Set(sound.audible.map(({ end }) => end));
    for (const frame of starts) if (!ends.has(frame)) addChange(frame, 'starting', sound);
    for (const frame of ends) if (!starts.has(frame)) addChange(frame, 'ending', sound);
    for (const [frame, side] of sound.levelJumps) addChange(frame, side, sound);
  }
  return [...changes.values()].sort((a, b) => a.frame - b.frame);
}

/**
 * Extends the lower sounds from an edge towards `limit`, where they crossfade with the upper ones. Sounds that have a
 * click there fade between the edge and `outside` instead. Returns false if no lower sound can be extended.
 */
function crossfadeUnderEdge(
  lower: readonly ContinuousSound[],
  upper: readonly ContinuousSound[],
  edge: number,
  limit: number,
  outside: number,
): boolean {
  const extensions = lower.map((sound) => extendSound(sound, edge, limit));
  const limits = extensions.flat().map(({ start, end }) => (limit > edge ? end : start));
  if (limits.length === 0) return false;
  const inside = limit > edge ? Math.max(...limits) : Math.min(...limits);
  const side = limit > edge ? 'after' : 'before';
  const jumping = lower.filter(({ levelJumps }) => levelJumps.has(edge));
  for (const [index, sound] of lower.entries()) {
    if (extensions[index].length === 0) continue;
    // All clips of a sound play the same recording.
    const hasClick = !jumping.includes(sound) && sound.clips[0].hasClick(edge, side);
    if (hasClick) sound.spliceFades.push([edge, outside]);
    else
      sound.extensions.push(
        ...extensions[index].map((span) => ({ ...span, spliceFade: [inside, edge] as const })),
      );
  }
  for (const { spliceFades } of [...upper, ...jumping]) spliceFades.push([edge, inside]);
  return true;
}

/**
 * Crossfades ending sounds with those that continue their source at another level or with other effects. Returns false
 * if any is not continued.
 */
function crossfadeContinuations(
  ending: readonly ContinuousSound[],
  starting: readonly ContinuousSound[],
  frame: number,
  end: number,
): boolean {
  const continued = ending.filter(({ ends }) => ends.has(frame));
  const isContinued = ({ alignment }: ContinuousSound) =>
    starting.some((next) => next.alignment === alignment);
  if (continued.length === 0 || !continued.every(isContinued)) return false;
  for (const { ends, extensions } of continued) {
    extensions.push({ clip: ends.get(frame)!, start: frame, end, spliceFade: [end, frame] });
  }
  for (const { spliceFades } of starting) spliceFades.push([frame, end]);
  return true;
}

/**
 * Crossfades adjacent clips before the splice, with audio of the later clips' sources from before their starts. So a
 * transient right after a cut keeps its attack. If that audio has a click, which was probably cut out, the clip fades
 * in after the splice instead.
 */
function crossfadeAdjacentClips(
  ending: readonly ContinuousSound[],
  starting: readonly ContinuousSound[],
  frame: number,
  earliest: number,
  end: number,
): void {
  const nextClips = starting.map(({ clips, starts }) => {
    const next = clips[lowerBound(starts, frame)];
    return next?.clip.start === frame ? next : null;
  });
  const start = Math.max(earliest, frame - Math.max(...nextClips.map((next) => next?.framesBefore ?? 0)));
  if (start === frame) return;
  for (const [index, next] of nextClips.entries()) {
    const from = Math.max(start, frame - (next?.framesBefore ?? 0));
    if (!next || from === frame) continue;
    const { extensions, spliceFades } = starting[index];
    if (next.hasClick(frame, 'before')) spliceFades.push([frame, end]);
    else extensions.push({ clip: next.clip, start: from, end: frame, spliceFade: [from, frame] });
  }
  for (const { spliceFades } of ending) spliceFades.push([frame, start]);
}

/**
 * Returns the spans in which a sound can continue from one frame towards another, in either direction, up to the first
 * gap between its clips.
 */
function extendSound({ clips, starts, latestEnds }: ContinuousSound, from: number, to: number): PlayedSpan[] {
  const [first, last] = [Math.min(from, to), Math.max(from, to)];
  const endIndex = lowerBound(starts, last);
  let startIndex = endIndex;
  while (startIndex > 0 && latestEnds[startIndex - 1] > first) startIndex--;
  const near = clips
    .slice(startIndex, endIndex)
    .map(({ clip }) => clip)
    .filter((clip) => clipEnd(clip) > first);
  const spans: PlayedSpan[] = [];
  let at = from;
  for (const clip of to > from ? near : near.reverse()) {
    const start = Math.max(clip.start, first);
    const end = Math.min(clipEnd(clip), last);
    const next = to > from ? end : start;
    if (at < start || at > end || next === at) continue;
    spans.push({ clip, start: Math.min(at, next), end: Math.max(at, next) });
    at = next;
  }
  return spans;
}

/** Splits spans at the start and end of each fade. */
function splitAtFades(spans: readonly PlayedSpan[], fades: readonly SpliceFade[]): PlayedSpan[] {
  if (fades.length === 0) return [...spans];
  const ends = fades.map((fade) => Math.max(...fade));
  return spans.flatMap((span) => {
    const pieces: PlayedSpan[] = [];
    let { start } = span;
    for (let i = lowerBound(ends, start + 1); i < fades.length; i++) {
      const from = Math.max(start, Math.min(...fades[i]));
      const to = Math.min(span.end, ends[i]);
      if (from >= span.end) break;
      pieces.push({ ...span, start, end: from }, { ...span, start: from, end: to, spliceFade: fades[i] });
      start = to;
    }
    pieces.push({ ...span, start });
    return pieces.filter(({ start, end }) => end > start);
  });
}
