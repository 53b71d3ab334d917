import type { AudioDocument } from '../audio/audio-document';
import type { SampleChannel } from '../audio/samples';
import type { AudioState } from '../audio/state';
import { scrollToFrame } from '../core/documents/scroll-to-frame';
import { spliceTake, type TakePlace } from './splice-take';

/** A file longer than this is scrolled along with the recording; a shorter one is shown whole. */
const wholeViewSeconds = 60;

/** How long a punch-in and what it lies in fade over into each other. Two recordings that meet in one sample click. */
const fadeSeconds = 0.005;

/**
 * The growing take as a step in the history of its document. An edit that the user makes on top, such as a
 * marker, stays where it is: the take goes on behind it in a further step.
 */
export class TakeStep {
  readonly #document: AudioDocument;
  readonly #sampleRate: number;
  /** Where the recording began. */
  readonly #origin: TakePlace;
  readonly #before: AudioState;
  #place: TakePlace;
  /** Frames of the take that earlier steps hold. */
  #done = 0;
  #base: AudioState;
  /** What the step was last given. Null until it exists. */
  #written: AudioState | null = null;
  /** Where the take ended when it was last shown. Null until it was. */
  #shownEnd: number | null = null;

  constructor(document: AudioDocument, place: TakePlace) {
    this.#document = document;
    this.#sampleRate = document.sampleRate;
    this.#origin = place;
    this.#place = place;
    this.#before = this.#base = document.state;
  }

  /** Shows the take as far as it has come. False when the user has gone back in the history, or changed the rate. */
  update(take: readonly SampleChannel[]): boolean {
    const { history } = this.#document;
    const isUndone = this.#firstStep > history.index || (this.#isOvertaken && history.canRedo);
    if (!this.#fits || isUndone) return false;
    this.#write(take);
    return true;
  }

  /** Leaves the document with the whole take. False when its rate has become another one. */
  finish(take: readonly SampleChannel[]): boolean {
    // Who has gone back over steps from before the recording would lose them to the take.
    const { history } = this.#document;
    if (this.#firstStep > history.index) history.goTo(this.#firstStep);
    if (!this.#fits) return false;
    this.#write(take, { isWhole: true });
    // While recording, the cursor moved without a word.
    this.#document.setCursor(this.#document.cursor);
    return true;
  }

  /** The place in the history of what the recording began with. */
  get #firstStep(): number {
    return this.#document.history.entries.findIndex(({ state }) => state === this.#before);
  }

  get #fits(): boolean {
    return this.#document.sampleRate === this.#sampleRate;
  }

  get #isOvertaken(): boolean {
    return this.#written !== null && this.#written !== this.#document.state;
  }

  #write(take: readonly SampleChannel[], { isWhole = false } = {}): void {
    if (this.#isOvertaken) this.#beginAnew(take);
    const part = take.map((channel) => channel.slice(this.#done));
    if (part[0].length === 0) return;
    const document = this.#document;
    if (!this.#written) this.#base = document.state;
    const { start: left, end: right } = document.view;
    const fade = Math.floor(fadeSeconds * this.#sampleRate);
    const state = spliceTake(this.#base, part, {
      ...this.#place,
      fadeIn: this.#done === 0 ? fade : 0,
      fadeOut: isWhole ? fade : 0,
    });
    if (this.#written) document.history.amend(state);
    else document.record('Record', state);
    this.#written = state;
    const end = this.#place.start + part[0].length;
    document.setCursor(end, { silent: true });
    // A view of the whole file would grow with the take, however long that becomes.
    document.setView(left, right, { silent: true });
    // Who looks at something earlier meanwhile, or cuts it out for the news, is left in peace.
    const head = this.#shownEnd;
    const looksElsewhere = head !== null && (head < left - 1 || head > right + 1);
    if (!looksElsewhere) followRecording(document, end);
    this.#shownEnd = end;
  }

  /** A further step, behind what the document still holds of the take. Where that is nothing, it comes back whole. */
  #beginAnew(take: readonly SampleChannel[]): void {
    const { length, state } = this.#document;
    const { start, room } = this.#origin;
    // A channel that is off holds nothing of it.
    const [held] = state.channels.flatMap((channel) => findTake(take, channel) ?? []);
    this.#written = null;
    this.#done = held?.done ?? 0;
    this.#place = held
      ? { ...this.#origin, start: held.end, room: room && room - held.done }
      : { start: Math.min(start, length) };
  }
}

/** How far a channel holds the take: the end of its last piece, in the channel and counted in the take. */
function findTake(
  take: readonly SampleChannel[],
  channel: SampleChannel,
): { end: number; done: number } | null {
  const starts = new Map(
    take.flatMap((side) => side.pieces.map(({ block }, i) => [block.data.buffer, side.starts[i]])),
  );
  const last = channel.pieces.findLastIndex(({ block }) => starts.has(block.data.buffer));
  if (last < 0) return null;
  const { block, offset, length } = channel.pieces[last];
  return { end: channel.starts[last + 1], done: starts.get(block.data.buffer)! + offset + length };
}

/** Scrolls on when the recording has grown out of the view. */
function followRecording(document: AudioDocument, frame: number): void {
  const { view, length, sampleRate } = document;
  if (frame <= view.end) return;
  if (length < wholeViewSeconds * sampleRate) document.setView(0, Number.POSITIVE_INFINITY);
  else scrollToFrame(document, frame);
}
