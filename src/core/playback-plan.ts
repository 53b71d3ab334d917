import type { PlayPath } from '../engine/mix/play-path';
import { type FrameRange, filledRange } from './frame-range';
import type { PrefDefaults } from './pref-defaults';

/** What of a document decides how it plays, in frames. */
export interface PlayedDocument {
  readonly cursor: number;
  readonly selection: FrameRange;
  /** Where there is nothing more to play. */
  readonly length: number;
  /** Where a loop over all of it turns back. */
  readonly loopEnd: number;
}

export type PlaybackSettings = Pick<PrefDefaults, 'loop' | 'skipSelection' | 'stopAtSelectionEnd'>;

/** What playback is asked for. Whatever it leaves open, the selection and the settings decide. */
export interface PlaybackWish {
  /** Default: the cursor. */
  readonly from?: number;
  /** A frame of its own to end at, or the end of all that there is, whatever is selected. */
  readonly to?: number | 'end';
  /** Default: as Loop Playback says, unless playback has a frame of its own to end at. */
  readonly loop?: boolean;
  /** Whether Skip Selection counts. Default: unless `to` says where to end. */
  readonly skips?: boolean;
}

export interface PlaybackPlan extends PlayPath {
  readonly from: number;
  readonly to: number;
  readonly skip: FrameRange | null;
  /** It began within the selection, and has not left it since. */
  readonly isInside: boolean;
  /** The document's, when this was planned. */
  readonly length: number;
}

/**
 * Where playback begins, ends and turns back, and what it leaves out. While it plays, this is worked out anew after every
 * change: from the frame that it has come to, with the plan that it has followed so far.
 */
export function planPlayback(
  document: PlayedDocument,
  { loop, skipSelection, stopAtSelectionEnd }: PlaybackSettings,
  { from: wanted = document.cursor, to, ...wish }: PlaybackWish,
  current?: PlaybackPlan,
): PlaybackPlan {
  const { selection, length } = document;
  const lastFrame = typeof to === 'number' ? to : length;
  // Where nothing more would be heard, it begins over.
  const isOver = !current && wanted >= lastFrame && !isWithin(selection, wanted);
  const from = isOver ? 0 : wanted;
  const skip = skipSelection && (wish.skips ?? to === undefined) ? filledRange(selection) : null;
  // What is selected around the playhead on the way ends nothing.
  const isInside = isWithin(selection, from) && (current?.isInside ?? true);
  const stopsInside = isInside && stopAtSelectionEnd && to === undefined && !skip;
  return {
    from,
    to: stopsInside ? selection.end : lastFrame,
    loop: (wish.loop ?? (loop && typeof to !== 'number')) ? loopRange(document, current) : null,
    skip,
    isInside,
    length,
  };
}

/** The selection. One that is cleared on the way goes on looping until the audio gets longer or shorter. */
function loopRange({ selection, length, loopEnd }: PlayedDocument, current?: PlaybackPlan): FrameRange {
  const before = current?.length === length ? current.loop : null;
  const part = before && (before.start > 0 || before.end < length) ? before : null;
  return filledRange(selection) ?? part ?? { start: 0, end: Math.max(1, Math.round(loopEnd)) };
}

function isWithin({ start, end }: FrameRange, frame: number): boolean {
  return frame >= start && frame < end;
}
