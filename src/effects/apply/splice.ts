import { type ChannelMask, editChannels, isFullMask, replaceRange } from '../../audio/edits';
import { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { markerPrefs } from '../../core/documents/marker-prefs';
import {
  createMarker,
  type Marker,
  markerEnd,
  nextMarkerName,
  sortMarkers,
} from '../../core/documents/markers';
import type { FrameSpan } from '../../core/frame-spans';
import { clamp } from '../../core/numbers';
import type { EffectMarker } from '../range-job';

export interface SpliceOptions {
  /**
   * The length of the tail at the end of the processed audio, in frames. It is mixed into the audio after the range.
   */
  readonly tail?: number;
  /** The parts of the original audio that the processed one consists of. Markers in them keep their place. */
  readonly kept?: readonly FrameSpan[];
}

/**
 * Replaces a range with processed audio. A single processed channel is written to all enabled ones. Audio of another
 * length moves everything after it, including markers; if some channels are off, it is cut or padded with silence
 * instead.
 */
export function spliceRendered(
  state: AudioState,
  start: number,
  end: number,
  rendered: readonly SampleChannel[],
  mask: ChannelMask = null,
  { tail = 0, kept = [] }: SpliceOptions = {},
): AudioState {
  const span = end - start;
  const first = rendered[mask?.indexOf(true) ?? 0] ?? rendered[0];
  const body = first.length - tail;
  if (body !== span && isFullMask(mask)) {
    const channels = rendered.map((channel) => channel.slice(0, body));
    const markers = moveMarkers(state.markers, start, end, body, kept);
    return { ...replaceRange(state, start, end, { channels }), markers };
  }
  return editChannels(state, mask, (old, index) => {
    const processed = rendered[index] ?? (rendered.length === 1 ? rendered[0] : null);
    if (!processed) return old;
    const inside = processed.slice(0, Math.min(span, body));
    const spliced = old.splice(start, end, inside.concat(SampleChannel.silence(span - inside.length)));
    const tailFrames = Math.min(tail, old.length - end);
    return tailFrames > 0 ? spliced.write(end, addTail(old, end, processed, body, tailFrames)) : spliced;
  });
}

/** Adds the markers of an effect. Unnamed ones get the next free names. */
export function addEffectMarkers(
  state: AudioState,
  start: number,
  found: readonly EffectMarker[],
): AudioState {
  if (found.length === 0) return state;
  const markers: Marker[] = [...state.markers];
  for (const marker of found) {
    const name = marker.name || nextMarkerName(markers);
    markers.push(createMarker({ ...marker, start: start + (marker.start ?? 0), name }));
  }
  return { ...state, markers: sortMarkers(markers) };
}

/** Moves markers with their audio. If all audio in the range is new, they keep their relative position. */
function moveMarkers(
  markers: readonly Marker[],
  start: number,
  end: number,
  length: number,
  kept: readonly FrameSpan[],
): readonly Marker[] {
  if (markerPrefs.lock) return markers;
  const mapFrame = (frame: number) => {
    if (frame <= start) return frame;
    if (frame >= end) return frame + length - (end - start);
    const inside = frame - start;
    if (kept.length === 0) return start + Math.round((inside * length) / (end - start));
    return kept.reduce((at, [from, to]) => at + clamp(inside - from, 0, to - from), start);
  };
  return markers.map((marker) => {
    const moved = mapFrame(marker.start);
    return { ...marker, start: moved, duration: mapFrame(markerEnd(marker)) - moved };
  });
}

/**
 * The length of the fade-out at the end of a truncated tail, in frames, but at most an eighth of the tail. Only long
 * enough to prevent a click, since the end of a delayed sound must stay.
 */
const tailFadeFrames = 256;

/** Returns `count` frames of a channel from `at` on, mixed with the tail of the processed audio. */
function addTail(
  old: SampleChannel,
  at: number,
  processed: SampleChannel,
  from: number,
  count: number,
): Float32Array {
  const mixed = old.toArray(at, at + count);
  const added = processed.toArray(from, from + count);
  const length = processed.length - from;
  const fade = Math.min(tailFadeFrames, length / 8);
  for (let i = 0; i < count; i++) mixed[i] += added[i] * Math.min(1, (length - i) / fade);
  return mixed;
}
