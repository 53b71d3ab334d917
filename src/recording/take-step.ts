import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';
import { scrollToFrame } from '../core/documents/scroll-to-frame';
import { spliceTake, type TakePlace } from './splice-take';

/** The length up to which the view shows the whole file during a recording. In longer files, it scrolls along. */
const wholeViewSeconds = 60;

/** The length of the crossfades at the edges of a punch-in, which prevent clicks. */
const fadeSeconds = 0.005;

/**
 * The undo step of a take, which grows during the recording. If the user edits the document meanwhile, such as by
 * adding a marker, the take continues in a further step after that edit.
 */
export class TakeStep {
  readonly #document: AudioDocument;
  readonly #sampleRate: number;
  /** The place of the whole take. `#place` is that of the part in the current step. */
  readonly #initialPlace: TakePlace;
  readonly #initialState: AudioState;
  #place: TakePlace;
  /** The number of frames that earlier steps contain. */
  #earlierFrames = 0;
  /** The state without the part of the take that the current step contains. */
  #base: AudioState;
  /** The state that was last written into the step. Null: there is no step yet. */
  #written: AudioState | null = null;
  /** The end of the take when it was last displayed. Null: not yet. */
  #shownEnd: number | null = null;

  constructor(document: AudioDocument, place: TakePlace) {
    this.#document = document;
    this.#sampleRate = document.sampleRate;
    this.#initialPlace = place;
    this.#place = place;
    this.#initialState = this.#base = document.state;
  }

  /**
   * Updates the take in the document. Returns false if the user has undone it or an earlier step, or has changed the
   * sample rate.
   */
  update(take: readonly SampleChannel[]): boolean {
    const { history } = this.#document;
    const isUndone = this.#initialIndex > history.index || (this.#wasEdited && history.canRedo);
    if (!this.#hasSameRate || isUndone) return false;
    this.#write(take);
    return true;
  }

  /** Puts the complete take into the document. Returns false if the sample rate of that has changed. */
  finish(take: readonly SampleChannel[]): boolean {
    // If the user has undone steps from before the recording, a new step would delete them from the history.
    const { history } = this.#document;
    if (this.#initialIndex > history.index) history.goTo(this.#initialIndex);
    if (!this.#hasSameRate) return false;
    this.#write(take, { isWhole: true });
    // During the recording, the cursor moved without events.
    this.#document.setCursor(this.#document.cursor);
    return true;
  }

  /** The index in the history of the state before the recording. */
  get #initialIndex(): number {
    return this.#document.history.entries.findIndex(({ state }) => state === this.#initialState);
  }

  get #hasSameRate(): boolean {
    return this.#document.sampleRate === this.#sampleRate;
  }

  get #wasEdited(): boolean {
    return this.#written !== null && this.#written !== this.#document.state;
  }

  #write(take: readonly SampleChannel[], { isWhole = false } = {}): void {
    if (this.#wasEdited) this.#beginNextStep(take);
    const part = take.map((channel) => channel.slice(this.#earlierFrames));
    if (part[0].length === 0) return;
    const document = this.#document;
    if (!this.#written) this.#base = document.state;
    const { start: left, end: right } = document.view;
    const fade = Math.floor(fadeSeconds * this.#sampleRate);
    const state = spliceTake(this.#base, part, {
      ...this.#place,
      fadeIn: this.#earlierFrames === 0 ? fade : 0,
      fadeOut: isWhole ? fade : 0,
    });
    if (this.#written) document.history.amend(state);
    else document.record('Record', state);
    this.#written = state;
    const end = this.#place.start + part[0].length;
    document.setCursor(end, { silent: true });
    // Restores the view: one that shows the whole file would grow with the take, however long it becomes.
    document.setView(left, right, { silent: true });
    // The view doesn't follow the recording if the user has scrolled away, such as to edit an earlier part.
    const lastEnd = this.#shownEnd;
    const isScrolledAway = lastEnd !== null && (lastEnd < left - 1 || lastEnd > right + 1);
    if (!isScrolledAway) followRecording(document, end);
    this.#shownEnd = end;
  }

  /**
   * Prepares a further step, which starts after the part of the take that the document still contains. If it contains
   * nothing of it, the whole take is inserted again.
   */
  #beginNextStep(take: readonly SampleChannel[]): void {
    const { length, state } = this.#document;
    const { start, punchFrames } = this.#initialPlace;
    // Disabled channels don't contain the take.
    const [lastPart] = state.channels.flatMap((channel) => findTakeEnd(take, channel) ?? []);
    this.#written = null;
    this.#earlierFrames = lastPart?.takeEnd ?? 0;
    this.#place = lastPart
      ? {
          ...this.#initialPlace,
          start: lastPart.end,
          punchFrames: punchFrames && punchFrames - lastPart.takeEnd,
        }
      : { start: Math.min(start, length) };
  }
}

/** Finds the end of the last piece of the take that a channel contains, as a frame of the channel and of the take. */
export function findTakeEnd(
  take: readonly SampleChannel[],
  channel: SampleChannel,
): { end: number; takeEnd: number } | null {
  const starts = new Map(
    take.flatMap((side) => side.pieces.map(({ block }, i) => [block.data.buffer, side.starts[i]])),
  );
  const last = channel.pieces.findLastIndex(({ block }) => starts.has(block.data.buffer));
  if (last < 0) return null;
  const { block, offset, length } = channel.pieces[last];
  return { end: channel.starts[last + 1], takeEnd: starts.get(block.data.buffer)! + offset + length };
}

/** Scrolls to the end of the recording when it leaves the view. */
function followRecording(document: AudioDocument, frame: number): void {
  const { view, length, sampleRate } = document;
  if (frame <= view.end) return;
  if (length < wholeViewSeconds * sampleRate) document.setView(0, Number.POSITIVE_INFINITY);
  else scrollToFrame(document, frame);
}
