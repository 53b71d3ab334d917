import type { FrameSpan } from '../../core/frame-spans';
import { lowerBound } from '../../core/lower-bound';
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
  /** Equal for clips that play the same source in the same place, as the pieces of a split clip do. */
  readonly recording: string;
  /**
   * Identifies the sound at each edge; null for silence. A clip continues another one if its start equals the end of
   * that.
   */
  readonly heardAt: Readonly<Record<ClipEdge, string | null>>;
  /** How it fades for clips above it. */
  readonly ramps?: readonly Ramp[];
  /** How many frames before its start it could play: as far as its source and its fade go back. */
  readonly lead: number;
  /** Whether its source has a click right before or after a frame of the timeline. */
  readonly hasClick: (frame: number, side: 'before' | 'after') => boolean;
}

/** Frames of the timeline in which a clip plays. */
export interface PlayedSpan {
  readonly clip: Clip;
  readonly start: number;
  readonly end: number;
  readonly handover?: Handover;
}

/**
 * The spans in which clips play. A clip that starts or ends on top of another one, such as a phrase that was recorded
 * again, would interrupt the waveform and click. So the lower clip plays on under that edge for 2 ms, and the two
 * crossfade. The same happens where the level changes between the halves of a split clip, and where clips meet that
 * do not continue each other, as after time was deleted. What counts is the sound, however the clips are split.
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
    const [start, end] = [frame - room(before), frame + room(next)];
    const isJoined =
      handOver(going, coming, frame, end, start) ||
      handOver(coming, going, frame, start, end) ||
      changeOver(going, coming, frame, end);
    if (!isJoined) joinUp(going, coming, frame, start, end);
  }
  return sounds.flatMap(({ heard, fades, below }) => [...fadeAt(heard, fades), ...below]);
}

/** Clips that continue each other, and sound like a single one. */
interface Sound {
  readonly recording: string;
  /** By their starts. */
  readonly clips: PlayedClip[];
  readonly starts: number[];
  /** For each clip, the latest end of all up to it. */
  readonly reach: number[];
  /** Where no other clip covers them. */
  readonly heard: PlayedSpan[];
  /** The clips that stop being audible, by the frame at which they do. */
  readonly ends: Map<number, Clip>;
  /** Frames at which it has faded to silence for a clip above. */
  readonly silent: Set<number>;
  /** Frames at which its level would jump, since a clip above was cut in the middle of a fade. */
  readonly jumps: Map<number, 'coming' | 'going'>;
  /** The handovers in which these fade, in order. */
  readonly fades: Handover[];
  /** Where they play on under other clips. */
  readonly below: PlayedSpan[];
}

function groupSounds(clips: readonly PlayedClip[]): Sound[] {
  const sounds = new Map<PlayedClip, Sound>();
  /** By the sound at their ends. Copies of a clip can lie on top of each other: their pieces are matched in order. */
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
  // Where one clip above continues another one, there is no edge.
  if (!jumps.delete(frame)) jumps.set(frame, edge === 'start' ? 'going' : 'coming');
}

/** A frame at which sounds begin or end, without those that have faded to silence there. */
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

/**
 * Lets the lower sounds play on from an edge towards `limit`, crossfading with the upper ones. Those that have a click
 * there fade between the edge and `outside` instead. False where no lower sound can play on.
 */
function handOver(
  lower: readonly Sound[],
  upper: readonly Sound[],
  edge: number,
  limit: number,
  outside: number,
): boolean {
  const below = lower.map((sound) => goOn(sound, edge, limit));
  const reach = below.flat().map(({ start, end }) => (limit > edge ? end : start));
  if (reach.length === 0) return false;
  const inside = limit > edge ? Math.max(...reach) : Math.min(...reach);
  const side = limit > edge ? 'after' : 'before';
  const jumping = lower.filter(({ jumps }) => jumps.has(edge));
  for (const [index, sound] of lower.entries()) {
    if (below[index].length === 0) continue;
    // All clips of a sound play the same recording.
    const clicks = !jumping.includes(sound) && sound.clips[0].hasClick(edge, side);
    if (clicks) sound.fades.push([edge, outside]);
    else sound.below.push(...below[index].map((span) => ({ ...span, handover: [inside, edge] as const })));
  }
  for (const { fades } of [...upper, ...jumping]) fades.push([edge, inside]);
  return true;
}

/**
 * Crossfades sounds that end with those that continue them at another level or with other effects. False if any is
 * not continued.
 */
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
 * Lets clips that begin where others end fade in early, under the last moment of those, with what their sources have
 * there. So a drum right behind a cut keeps its full attack. Where that would play a click that was cut out, they fade
 * in late.
 */
function joinUp(
  going: readonly Sound[],
  coming: readonly Sound[],
  frame: number,
  first: number,
  end: number,
): void {
  const beginning = coming.map(({ clips, starts }) => {
    const next = clips[lowerBound(starts, frame)];
    return next?.clip.start === frame ? next : null;
  });
  const start = Math.max(first, frame - Math.max(...beginning.map((next) => next?.lead ?? 0)));
  if (start === frame) return;
  for (const [index, next] of beginning.entries()) {
    const from = Math.max(start, frame - (next?.lead ?? 0));
    if (!next || from === frame) continue;
    const { below, fades } = coming[index];
    if (next.hasClick(frame, 'before')) fades.push([frame, end]);
    else below.push({ clip: next.clip, start: from, end: frame, handover: [from, frame] });
  }
  for (const { fades } of going) fades.push([frame, start]);
}

/**
 * The spans in which a sound can play on from one frame towards another, in either direction, up to the first gap
 * between its clips.
 */
function goOn({ clips, starts, reach }: Sound, from: number, to: number): PlayedSpan[] {
  const [first, last] = [Math.min(from, to), Math.max(from, to)];
  const behind = lowerBound(starts, last);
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

/** Splits spans where handovers begin and end, so that the parts between fade. */
function fadeAt(spans: readonly PlayedSpan[], fades: readonly Handover[]): PlayedSpan[] {
  if (fades.length === 0) return [...spans];
  const ends = fades.map((fade) => Math.max(...fade));
  return spans.flatMap((span) => {
    const pieces: PlayedSpan[] = [];
    let { start } = span;
    for (let i = lowerBound(ends, start + 1); i < fades.length; i++) {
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
