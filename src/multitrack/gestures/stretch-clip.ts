import { failureText } from '../../core/failure-text';
import { announce } from '../../core/ui/toast';
import { updateClips } from '../../session/edits/clips';
import { clipEnd, findClip } from '../../session/queries';
import type { Clip, ClipEdge, SessionState } from '../../session/records';
import {
  activeRatio,
  maxStretchRatio,
  minStretchRatio,
  ratioText,
  stretchSettings,
} from '../../session/stretch/settings';
import { clipStretcher } from '../../session-work/renders/stretcher';
import { runRemix } from '../run-remix';
import type { PreviewedClip } from '../view/clip-waves';
import type { MultitrackView } from '../view/multitrack-view';
import { EditGesture, isFine } from './gesture';
import type { ClipHit } from './hit-test';

/** The minimum length of a stretched clip. */
const minFrames = 16;

/** Time-stretches a clip by an upper corner. During the drag, only its waveform is scaled. */
export class StretchClip extends EditGesture {
  readonly label = 'Stretch Clip';
  readonly #clip: Clip;
  readonly #edge: ClipEdge;
  readonly #ratio: number;
  #result: { readonly start: number; readonly ratio: number } | null = null;

  constructor(view: MultitrackView, event: PointerEvent, { rect: { clip }, part }: ClipHit) {
    super(view, event);
    this.#clip = clip;
    this.#edge = part === 'stretchIn' ? 'in' : 'out';
    this.#ratio = activeRatio(stretchSettings(clip));
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view } = this;
    const { id, start, length } = this.#clip;
    const end = clipEnd(this.#clip);
    const minLength = Math.max(minFrames, Math.ceil((length * minStretchRatio) / this.#ratio));
    const maxLength = Math.max(minLength, Math.floor((length * maxStretchRatio) / this.#ratio));
    const unsnapped = (this.#edge === 'in' ? start : end) + this.draggedFrames(event);
    const frame = view.snap(unsnapped, { exclude: new Set([id]), off: isFine(event) });
    if (frame !== Math.round(unsnapped)) view.snapLine = frame;
    const from = this.#edge === 'in' ? Math.max(0, end - maxLength, Math.min(end - minLength, frame)) : start;
    const next = this.#edge === 'in' ? end - from : Math.min(maxLength, Math.max(minLength, frame - start));
    const ratio = (this.#ratio * next) / length;
    this.#result = { start: from, ratio };
    this.showStatus(`Stretch ${ratioText(ratio)}`);
    const preview: Partial<PreviewedClip> = { start: from, length: next, stretchPreview: next / length };
    return updateClips(this.initialState, [id], preview);
  }

  protected override finish(): void {
    const { app, doc } = this.view;
    doc.preview(null);
    const clip = findClip(doc.state, this.#clip.id);
    if (!clip || !this.#result) return;
    const defaultMode = app.prefs.get('clipStretchMode') === 'rendered' ? 'rendered' : 'realtime';
    const { mode } = stretchSettings(clip);
    try {
      const patch = { mode: mode === 'off' ? defaultMode : mode, ...this.#result } as const;
      clipStretcher(app, doc).apply(this.label, [clip.id], patch);
      announce(`Clip stretched to ${ratioText(this.#result.ratio)}`);
    } catch (error) {
      app.notify(failureText(error, 'The clip could not be stretched.'), { error: true });
    }
  }
}

/** Changes the length of a remix by its end. The release selects new segments for that length. */
export class RemixToLength extends EditGesture {
  readonly label = 'Remix Clip Length';
  readonly #clip: Clip;
  #target = 0;

  constructor(view: MultitrackView, event: PointerEvent, { rect }: ClipHit) {
    super(view, event);
    this.#clip = rect.clip;
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view } = this;
    const { app, doc } = view;
    const { id, start } = this.#clip;
    const unsnapped = clipEnd(this.#clip) + this.draggedFrames(event);
    const end = view.snap(unsnapped, { exclude: new Set([id]), off: isFine(event) });
    const { sampleRate } = doc;
    this.#target = Math.min(3600 * sampleRate, Math.max(sampleRate, end - start));
    this.showStatus(`Remix length ${app.formatLength(this.#target, sampleRate)}`);
    const preview: Partial<PreviewedClip> = { length: this.#target, remixPreview: true };
    return updateClips(this.initialState, [id], preview);
  }

  /** The preview stays until the remix is finished. */
  protected override finish(): void {
    const { app, doc } = this.view;
    const preview = doc.previewState;
    const clip = findClip(doc.state, this.#clip.id);
    if (!preview || !clip || this.#target === clip.length) {
      doc.preview(null);
      return;
    }
    void runRemix(app, doc, this.label, clip.id, { target: this.#target }).finally(() => {
      if (doc.previewState === preview) doc.preview(null);
    });
  }
}
