import { countBelow } from '../../core/count-below';
import type { FrameSpan } from '../../core/frame-spans';
import type { Handover, Ramp } from '../../engine/mix/graph';
import { clipEnd } from '../queries';
import type { Clip, ClipEdge } from '../records';

/** Long enough that nothing clicks, and too short to take the edge off a drum. */
const handoverSeconds = 0.002;

/** A clip that has audio. */
export interface PlayedClip {
  readonly clip: Clip;
  /** Where no other clip covers it. */
  readonly parts: readonly FrameSpan[];
  /** The same for clips that play one recording in one place, as the pieces of a split clip do. */
  readonly recording: string;
  /** What its edges sound like: null for silence. A clip that begins as this one ends goes on from it. */
  readonly heardAt: Readonly<Record<ClipEdge, string | null>>;
  /** How it fades for clips above it. */
  readonly ramps?: readonly Ramp[];
  /** Frames in front of its start in which it could be heard: its source is there, and no fade has silenced it. */
  readonly lead: number;
}

/** Frames of the timeline in which a clip plays. */
export interface PlayedSpan {
  readonly clip: Clip;
  readonly start: number;
  readonly end: number;
  readonly handover?: Handover;
}

/**
 * Where clips play. One that begins or ends on top of another, as a phrase does that was sung anew, would cut both in the
 * midst of their waves, and click. So the lower one goes on below the other's edge for a moment, and they fade into each
 * other there. The halves of a clip that has another level from some frame on do the same, and so do clips that meet
 * without going on from each other, as where time was taken out. That goes by what is heard, however the clips are split.
 */
export function playedSpans(clips: readonly PlayedClip[], rate: number): PlayedSpan[] {
  const sounds = groupSounds(clips);
  const changes = findChanges(sounds);
  const longest = Math.round(handoverSeconds * rate);
  for (const [index, { frame, coming, going }] of changes.entries()) {
    if (coming.length === 0 || going.length === 0) continue;
    const [before, next] = [changes[index - 1], changes[index + 1]];
    const room = (other?: Change) =>
      other ? Math.min(longest, Math.floor(Math.abs(other.frame - frame) / 2)) : longest;
    handOver(going, coming, frame, frame + room(next)) ||
      handOver(coming, going, frame, frame - room(before)) ||
      changeOver(going, coming, frame, frame + room(next)) ||
      joinUp(going, coming, frame, frame - room(before));
  }
  return sounds.flatMap(({ heard, fades, below }) => [...fadeAt(heard, fades), ...below]);
}

/** Clips that sound like a single one. */
interface Sound {
  readonly recording: string;
  /** By their starts. */
  readonly clips: PlayedClip[];
  readonly starts: number[];
  /** Up to where the clips reach that start no later than each one. */
  readonly reach: number[];
  /** Where no other clip covers them. */
  readonly heard: PlayedSpan[];
  /** The clips that are heard up to a frame. */
  readonly ends: Map<number, Clip>;
  /** The frames at which clips above it have it silent. */
  readonly silent: Set<number>;
  /** Those at which a clip above it that was cut in its fade begins or ends, and so would have its level jump. */
  readonly jumps: Map<number, 'coming' | 'going'>;
  /** The handovers within which they fade there, one behind the other. */
  readonly fades: Handover[];
  /** Where they go on below others. */
  readonly below: PlayedSpan[];
}

function groupSounds(clips: readonly PlayedClip[]): Sound[] {
  const sounds = new Map<PlayedClip, Sound>();
  /** By what they end with. Copies of a clip can lie on each other: the first piece goes on from the first one. */
  const endings = new Map<string | null, PlayedClip[]>();
  for (const played of clips) {
    const { out } = played.heardAt;
    if (out === null) continue;
    const list = endings.get(out);
    if (list) list.push(played);
    else endings.set(out, [played]);
  }
  const byStart = clips.toSorted((a, b) => a.clip.start - b.clip.start);
  for (const played of byStart) {
    const { clip, parts, recording, heardAt, ramps = [] } = played;
    const before = endings.get(heardAt.in)?.shift();
    const sound: Sound = (before && sounds.get(before)) ?? {
      recording,
      clips: [],
      starts: [],
      reach: [],
      heard: [],
      ends: new Map(),
      silent: new Set(),
      jumps: new Map(),
      fades: [],
      below: [],
    };
    sounds.set(played, sound);
    sound.clips.push(played);
    sound.starts.push(clip.start);
    sound.reach.push(Math.max(clipEnd(clip), sound.reach.at(-1) ?? 0));
    for (const [start, end] of parts) {
      sound.heard.push({ clip, start, end });
      if (end < clipEnd(clip) || heardAt.out !== null) sound.ends.set(end, clip);
    }
    for (const ramp of ramps) {
      sound.silent.add(ramp.silent);
      noteJump(sound, played, ramp, 'start');
      noteJump(sound, played, ramp, 'end');
    }
  }
  return [...new Set(sounds.values())];
}

function noteJump({ jumps }: Sound, { parts }: PlayedClip, ramp: Ramp, edge: 'start' | 'end'): void {
  const frame = ramp[edge];
  if (frame === ramp.silent || frame === ramp.full) return;
  if (!parts.some(([start, end]) => start < frame && end > frame)) return;
  // Where one clip above it goes on from another, there is no edge.
  if (!jumps.delete(frame)) jumps.set(frame, edge === 'start' ? 'going' : 'coming');
}

/** A frame at which sounds begin or end. Those that are silent there all the same are left out. */
interface Change {
  readonly frame: number;
  readonly coming: Sound[];
  readonly going: Sound[];
}

function findChanges(sounds: readonly Sound[]): Change[] {
  const changes = new Map<number, Change>();
  const note = (frame: number, way: 'coming' | 'going', sound: Sound) => {
    let change = changes.get(frame);
    if (!change) changes.set(frame, (change = { frame, coming: [], going: [] }));
    if (!sound.silent.has(frame)) change[way].push(sound);
  };
  for (const sound of sounds) {
    const starts = new Set(sound.heard.map(({ start }) => start));
    const ends = new Set(sound.heard.map(({ end }) => end));
    for (const frame of starts) if (!ends.has(frame)) note(frame, 'coming', sound);
    for (const frame of ends) if (!starts.has(frame)) note(frame, 'going', sound);
    for (const [frame, way] of sound.jumps) note(frame, way, sound);
  }
  return [...changes.values()].sort((a, b) => a.frame - b.frame);
}

/** Has sounds fade from an edge on, or towards it, where others lie below them. Answers whether any do. */
function handOver(lower: readonly Sound[], upper: readonly Sound[], edge: number, limit: number): boolean {
  const below = lower.map((sound) => goOn(sound, edge, limit));
  const reach = below.flat().map(({ start, end }) => (limit > edge ? end : start));
  if (reach.length === 0) return false;
  const inside = limit > edge ? Math.max(...reach) : Math.min(...reach);
  for (const [index, sound] of lower.entries()) {
    sound.below.push(...below[index].map((span) => ({ ...span, handover: [inside, edge] as const })));
  }
  const jumping = lower.filter(({ jumps }) => jumps.has(edge));
  for (const { fades } of [...upper, ...jumping]) fades.push([edge, inside]);
  return true;
}

/** Where all that ends goes on with another level, or other effects, it changes to that in a moment. Answers whether it does. */
function changeOver(going: readonly Sound[], coming: readonly Sound[], frame: number, end: number): boolean {
  const ending = going.filter(({ ends }) => ends.has(frame));
  const goesOn = ({ recording }: Sound) => coming.some((next) => next.recording === recording);
  if (ending.length === 0 || !ending.every(goesOn)) return false;
  for (const { ends, below } of ending) {
    below.push({ clip: ends.get(frame)!, start: frame, end, handover: [end, frame] });
  }
  for (const { fades } of coming) fades.push([frame, end]);
  return true;
}

/**
 * Has clips that begin where others end come in over their last moment, with what their sources have there. A drum that a
 * cut was made for is there at once and in full.
 */
function joinUp(going: readonly Sound[], coming: readonly Sound[], frame: number, limit: number): void {
  const beginning = coming.map(({ clips, starts }) => {
    const next = clips[countBelow(starts, frame)];
    return next?.clip.start === frame ? next : null;
  });
  const start = Math.max(limit, frame - Math.max(...beginning.map((next) => next?.lead ?? 0)));
  if (start === frame) return;
  for (const [index, next] of beginning.entries()) {
    const from = Math.max(start, frame - (next?.lead ?? 0));
    if (!next || from === frame) continue;
    coming[index].below.push({ clip: next.clip, start: from, end: frame, handover: [start, frame] });
  }
  for (const { fades } of going) fades.push([frame, start]);
}

/** How a sound goes on from one frame towards another one, before or behind it, as far as its clips reach without a gap. */
function goOn({ clips, starts, reach }: Sound, from: number, to: number): PlayedSpan[] {
  const [first, last] = [Math.min(from, to), Math.max(from, to)];
  const behind = countBelow(starts, last);
  let begin = behind;
  while (begin > 0 && reach[begin - 1] > first) begin--;
  const near = clips
    .slice(begin, behind)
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

/** Cuts spans where handovers begin and end, and has them fade there. */
function fadeAt(spans: readonly PlayedSpan[], fades: readonly Handover[]): PlayedSpan[] {
  if (fades.length === 0) return [...spans];
  const ends = fades.map((fade) => Math.max(...fade));
  return spans.flatMap((span) => {
    const pieces: PlayedSpan[] = [];
    let { start } = span;
    for (let i = countBelow(ends, start + 1); i < fades.length; i++) {
      const from = Math.max(start, Math.min(...fades[i]));
      const to = Math.min(span.end, ends[i]);
      if (from >= span.end) break;
      pieces.push({ ...span, start, end: from }, { ...span, start: from, end: to, handover: fades[i] });
      start = to;
    }
    pieces.push({ ...span, start });
    return pieces.filter(({ start, end }) => end > start);
  });
}
