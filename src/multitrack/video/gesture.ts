import { announce } from '../../core/ui/toast';
import { clipEnd } from '../../session/queries';
import type { SessionState } from '../../session/records';
import { activeVideoSource, moveVideoClip, trimVideoClip, videoMediaFrames } from '../../session/video';
import { EditGesture, isFine } from '../gestures/gesture';
import type { MultitrackView } from '../view/multitrack-view';

/** The part of the video clip under the pointer. */
export type VideoPart = 'in' | 'out' | 'body';

/** Moves the video clip, or trims one of its edges. */
export class VideoGesture extends EditGesture {
  readonly #part: VideoPart;

  constructor(view: MultitrackView, event: PointerEvent, part: VideoPart) {
    super(view, event);
    this.#part = part;
  }

  get label(): string {
    return this.#part === 'body' ? 'Move Video Clip' : 'Trim Video Clip';
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view, initialState } = this;
    const clip = initialState.video!;
    const by = this.draggedFrames(event);
    const off = event.altKey || isFine(event);
    const edges = { in: [clip.start], out: [clipEnd(clip)], body: [clip.start, clipEnd(clip)] }[this.#part];
    const { delta, at } = view.snapDelta(
      edges.map((edge) => edge + by),
      { off },
    );
    view.snapLine = at;
    if (this.#part === 'body') return moveVideoClip(initialState, by + delta);
    const source = activeVideoSource(view.doc, initialState);
    const mediaLength = source ? videoMediaFrames(source, view.doc.sampleRate) : undefined;
    return trimVideoClip(initialState, this.#part, edges[0] + by + delta, mediaLength);
  }

  protected override finish(event: PointerEvent): void {
    super.finish(event);
    const { doc, app } = this.view;
    const { video } = doc.state;
    if (video) announce(`${this.label}: starts at ${app.formatTime(video.start, doc.sampleRate)}`);
  }

  /** Doesn't scroll the tracks, since the video lane is above them. */
  protected override scrollRows(): void {}
}
