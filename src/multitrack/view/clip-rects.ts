import { Kept } from '../../session/graph/kept';
import { type ClipParts, clipRenderParts } from '../../session/graph/parts';
import { clipEnd, clipStackOrder, clipsOnTrack, trackClips } from '../../session/queries';
import { type Clip, type SessionState, type Track, trackColors } from '../../session/records';
import type { MultitrackView } from './multitrack-view';
import type { Row } from './rows';

const bandHeight = 16;
/** Lower rows have no room for names. */
const leastBandRow = 36;

/** Where a clip lies on the lanes, in layout pixels. Its ends may lie outside. */
export interface ClipRect {
  readonly clip: Clip;
  readonly row: Row;
  /** What of it is drawn: where it is heard or, of a muted clip, where no other one lies over it. */
  readonly shown: ClipParts;
  readonly left: number;
  readonly right: number;
  /** Where its name has room: all along it, but for where other clips lie over it. */
  readonly nameStart: number;
  readonly nameEnd: number;
  readonly boxTop: number;
  readonly boxHeight: number;
  /** Of the band with its name; 0 in a low row. */
  readonly bandHeight: number;
  /** Where its sound is drawn. */
  readonly waveTop: number;
  readonly waveHeight: number;
}

/** The clips in sight, row by row, in each the lowest first. */
export function clipRects(view: MultitrackView, rows: readonly Row[] = view.rowsInSight()): ClipRect[] {
  const { viewState } = view.doc;
  const { start, end } = view.doc.view;
  const order = clipStackOrder(viewState);
  return rows.flatMap((row) => {
    const boxTop = row.top - view.scrollY + 1;
    const boxHeight = row.height - 2;
    const band = row.height >= leastBandRow ? bandHeight : 0;
    const parts = shownParts(viewState, row.track.id);
    const lies = (clip: Clip, above: Clip) => order.get(clip.id)! - order.get(above.id)!;
    return nameSpans(viewState, row.track.id)
      .filter(({ clip }) => clip.start <= end && clipEnd(clip) >= start)
      .sort((a, b) => lies(a.clip, b.clip))
      .map(({ clip, nameStart, nameEnd }) => ({
        clip,
        row,
        shown: parts.get(clip.id)!,
        left: view.xOf(clip.start),
        right: view.xOf(clipEnd(clip)),
        nameStart: view.xOf(nameStart),
        nameEnd: view.xOf(nameEnd),
        boxTop,
        boxHeight,
        bandHeight: band,
        waveTop: boxTop + band,
        waveHeight: boxHeight - band,
      }));
  });
}

const knownParts = new Kept<readonly Clip[], ReadonlyMap<string, ClipParts>>();

/** Muted takes lie below the one that is heard, and would show through its sound. */
function shownParts(state: SessionState, trackId: string): ReadonlyMap<string, ClipParts> {
  const heard = clipRenderParts(state, trackId);
  const clips = clipsOnTrack(state, trackId);
  if (heard.size === clips.length) return heard;
  return knownParts.get(clips, [state.autoCrossfade], () => {
    const unmuted = clips.map((clip) => (clip.mute ? { ...clip, mute: false } : clip));
    const free = clipRenderParts({ ...state, clips: unmuted }, trackId);
    return new Map(
      clips.map(({ id, fadeIn, fadeOut }) => [
        id,
        heard.get(id) ?? { parts: free.get(id)!.parts, fadeIn, fadeOut },
      ]),
    );
  });
}

/** Where the name of a clip has room, in frames. */
interface NameSpan {
  readonly clip: Clip;
  nameStart: number;
  nameEnd: number;
}

const knownSpans = new WeakMap<readonly Clip[], readonly NameSpan[]>();

/** Where the names of a track's clips have room, by the starts of the clips. Made once for each list of them. */
function nameSpans(state: SessionState, trackId: string): readonly NameSpan[] {
  const clips = trackClips(state, trackId);
  const known = knownSpans.get(clips);
  if (known) return known;
  const order = clipStackOrder(state);
  const spans = clips.map((clip): NameSpan => ({ clip, nameStart: clip.start, nameEnd: clipEnd(clip) }));
  /** Those that reach as far as the one that is looked at. */
  let open: NameSpan[] = [];
  for (const span of spans) {
    const { clip } = span;
    open = open.filter((other) => clipEnd(other.clip) > clip.start);
    for (const other of open) {
      if (order.get(other.clip.id)! < order.get(clip.id)!)
        other.nameEnd = Math.min(other.nameEnd, clip.start);
      else span.nameStart = Math.max(span.nameStart, clipEnd(other.clip));
    }
    open.push(span);
  }
  knownSpans.set(clips, spans);
  return spans;
}

export function clipColor(clip: Clip, track: Track): string {
  return clip.color ?? track.color ?? trackColors[0];
}
