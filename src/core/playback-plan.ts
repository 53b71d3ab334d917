import type { PlayPath } from '../engine/mix/play-path';
import { type FrameRange, nonEmptyRange } from './frame-range';
import type { PrefDefaults } from './pref-defaults';

/** The properties of a document that playback depends on, in frames. */
export interface PlayedDocument {
  readonly cursor: number;
  readonly selection: FrameRange;
  /** The end of what can be played. */
  readonly length: number;
  /** The end of a loop over the whole document. */
  readonly loopEnd: number;
}

export type PlaybackSettings = Pick<PrefDefaults, 'loop' | 'skipSelection' | 'stopAtSelectionEnd'>;

/** A request to play. The selection and the settings decide what it leaves open. */
export interface PlaybackRequest {
  /** Default: the cursor. */
  readonly from?: number;
  /** The frame to stop at, or the end of the document. Either ignores the selection. */
  readonly to?: number | 'end';
  /** Default: the Loop Playback setting, but false where `to` is a frame. */
  readonly loop?: boolean;
  /** Whether the Skip Selection setting applies. Default: only without `to`. */
  readonly skips?: boolean;
}

export interface PlaybackPlan extends PlayPath {
  readonly from: number;
  readonly to: number;
  readonly skip: FrameRange | null;
  /** Playback began within the selection, and has not left it since. */
  readonly isInside: boolean;
  /** The length of the document when this was planned. */
  readonly length: number;
}

/**
 * Plans the start, the end, the loop and the skipped range of playback. During playback this is computed again after
 * every change, with the current frame as `from` and the plan so far as `current`.
 */
export function planPlayback(
  document: PlayedDocument,
  { loop, skipSelection, stopAtSelectionEnd }: PlaybackSettings,
  { from: wanted = document.cursor, to, ...request }: PlaybackRequest,
  current?: PlaybackPlan,
): PlaybackPlan {
  const { selection, length } = document;
  const lastFrame = typeof to === 'number' ? to : length;
  // With nothing left to play, it starts from the beginning.
  const isOver = !current && wanted >= lastFrame && !isWithin(selection, wanted);
  const from = isOver ? 0 : wanted;
  const skip = skipSelection && (request.skips ?? to === undefined) ? nonEmptyRange(selection) : null;
  // A selection that is made around the playhead during playback does not stop it.
  const isInside = isWithin(selection, from) && (current?.isInside ?? true);
  const stopsInside = isInside && stopAtSelectionEnd && to === undefined && !skip;
  return {
    from,
    to: stopsInside ? selection.end : lastFrame,
    loop: (request.loop ?? (loop && typeof to !== 'number')) ? loopRange(document, current) : null,
    skip,
    isInside,
    length,
  };
}

/**
 * The selection, or else the whole document. A selection that is cleared during playback keeps looping until the
 * length changes.
 */
function loopRange({ selection, length, loopEnd }: PlayedDocument, current?: PlaybackPlan): FrameRange {
  const before = current?.length === length ? current.loop : null;
  const part = before && (before.start > 0 || before.end < length) ? before : null;
  return nonEmptyRange(selection) ?? part ?? { start: 0, end: Math.max(1, Math.round(loopEnd)) };
}

function isWithin({ start, end }: FrameRange, frame: number): boolean {
  return frame >= start && frame < end;
}
