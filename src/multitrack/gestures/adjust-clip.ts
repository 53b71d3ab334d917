import { cosineCurve } from '../../engine/mix/fade';
import { updateClips } from '../../session/edits/clips';
import { setClipFade } from '../../session/edits/fades';
import { clipEnd, findClip } from '../../session/queries';
import { type Clip, type ClipEdge, fadeFields, type SessionState } from '../../session/records';
import { formatVolumeDb } from '../level-text';
import type { MultitrackView } from '../view/multitrack-view';
import { EditGesture, isFine } from './gesture';
import type { ClipHit } from './hit-test';

/** Smaller vertical movements don't change the curve. */
const curveDeadZone = 4;
const pixelsPerCurve = 80;
const [minGain, maxGain] = [-48, 24];

/** Drags a fade handle: horizontally for the length, vertically for the curve. */
export class AdjustFade extends EditGesture {
  readonly label: string;
  readonly #clip: Clip;
  readonly #edge: ClipEdge;
  readonly #curve: number;

  constructor(view: MultitrackView, event: PointerEvent, { rect: { clip }, part }: ClipHit) {
    super(view, event);
    this.#clip = clip;
    this.#edge = part === 'fadeIn' ? 'in' : 'out';
    this.label = this.#edge === 'in' ? 'Fade In' : 'Fade Out';
    const { length, curve } = clip[fadeFields[this.#edge]];
    this.#curve = length > 0 ? curve : view.defaultFadeCurve;
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view, initialState } = this;
    const { app, doc } = view;
    const { id, start } = this.#clip;
    const end = clipEnd(this.#clip);
    const frame = this.press.frame + this.draggedFrames(event);
    const snap = { exclude: new Set([id]), off: isFine(event) };
    const length =
      this.#edge === 'in'
        ? view.snap(Math.max(start, frame), snap) - start
        : end - view.snap(Math.min(end, frame), snap);
    const curve = this.#curveAt(view.pointIn(event).y);
    const edited = setClipFade(initialState, [id], this.#edge, { length: Math.max(0, length), curve });
    const fade = findClip(edited, id)![fadeFields[this.#edge]];
    this.showStatus(`${this.label} ${app.formatLength(fade.length, doc.sampleRate)}`);
    return edited;
  }

  #curveAt(y: number): number {
    const up = this.press.y - y;
    if (Math.abs(up) <= curveDeadZone) return this.#curve;
    const from = this.#curve === cosineCurve ? 0 : this.#curve;
    return Math.round(Math.min(1, Math.max(-1, from + up / pixelsPerCurve)) * 100) / 100;
  }
}

/** Changes the gain of a clip by a vertical drag on its value. */
export class AdjustClipGain extends EditGesture {
  readonly label = 'Clip Gain';
  readonly #clip: Clip;

  constructor(view: MultitrackView, event: PointerEvent, { rect }: ClipHit) {
    super(view, event);
    this.#clip = rect.clip;
  }

  protected override edit(event: PointerEvent): SessionState {
    const { id, gain: from } = this.#clip;
    const tenths = Math.round(from * 10 + this.press.y - this.view.pointIn(event).y);
    const gain = Math.min(maxGain, Math.max(minGain, tenths / 10));
    this.showStatus(`Clip Gain ${formatVolumeDb(gain)}`);
    return updateClips(this.initialState, [id], { gain });
  }
}
