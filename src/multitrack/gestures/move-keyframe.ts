import { insertEnvelopePoint, setClipEnvelope, setTrackAutomation } from '../../session/edits/envelopes';
import { envelopeValueAt } from '../../session/graph/levels';
import { findClip } from '../../session/queries';
import type { Envelope, SessionState, TrackParameter } from '../../session/records';
import { formatPan, formatVolumeDb } from '../level-text';
import { clipRects } from '../view/clip-rects';
import {
  automationArea,
  clipEnvelope,
  clipEnvelopeArea,
  type EnvelopeArea,
  yToValue,
} from '../view/envelopes';
import type { MultitrackView } from '../view/multitrack-view';
import { EditGesture, isFine } from './gesture';
import type { Hit } from './hit-test';

type KeyHit = Extract<Hit, { part: 'key' | 'line' }>;
type AutomationHit = Extract<Hit, { part: 'autoKey' | 'autoLine' }>;

/** Moves an envelope point between its neighbours. A press on the line adds a point. */
abstract class MoveKeyframe extends EditGesture {
  protected points: Envelope = [];
  protected index = 0;
  /** The current time of the moved point. */
  protected time = 0;
  /** The session with the point that the press has added. A click applies it. */
  protected added: SessionState | null = null;
  protected readonly param: TrackParameter;
  protected readonly owner: string;

  constructor(view: MultitrackView, event: PointerEvent, owner: string, param: TrackParameter) {
    super(view, event);
    this.owner = owner;
    this.param = param;
  }

  protected abstract readonly addLabel: string;
  /** The maximum time of a point. */
  protected abstract readonly maxTime: number;

  protected abstract area(): EnvelopeArea | null;
  protected abstract timeAt(event: PointerEvent): number;
  protected abstract write(points: Envelope): SessionState;

  /** Adds a point and starts to move it. If there already is one at this time, moves that one. */
  protected addOrGrab(points: Envelope, t: number, v: number, length?: number): void {
    const existing = points.findIndex((point) => point.t === t);
    if (existing >= 0) {
      this.grab(points, existing);
      return;
    }
    const added = insertEnvelopePoint(points, t, v, length);
    this.added = this.write(added.points);
    this.grab(added.points, added.index);
  }

  protected grab(points: Envelope, index: number): void {
    this.points = points;
    this.index = index;
    this.view.doc.preview(this.added);
    this.select(index);
    this.view.invalidate('overlay');
  }

  protected select(index: number): void {
    this.view.doc.selectedKeys = { owner: this.owner, param: this.param, indices: new Set([index]) };
  }

  protected override edit(event: PointerEvent): SessionState {
    const { view, points, index, param } = this;
    const area = this.area();
    if (!area) return view.doc.viewState;
    const minTime = points[index - 1]?.t ?? 0;
    const maxPointTime = points[index + 1]?.t ?? this.maxTime;
    const t = Math.min(maxPointTime, Math.max(minTime, Math.round(this.timeAt(event))));
    const v = yToValue(area, param, view.pointIn(event).y);
    this.showStatus(param === 'pan' ? `Pan ${formatPan(v)}` : `Volume ${formatVolumeDb(v)}`);
    this.time = t;
    return this.write(points.with(index, { t, v }));
  }

  protected override click(): void {
    if (this.added && this.isCurrent) this.view.doc.apply(this.addLabel, this.added);
  }
}

export class MoveClipKeyframe extends MoveKeyframe {
  protected readonly addLabel = 'Add Keyframe';
  protected readonly maxTime: number;

  constructor(view: MultitrackView, event: PointerEvent, hit: KeyHit) {
    const { clip } = hit.rect;
    super(view, event, clip.id, hit.param);
    this.maxTime = clip.length;
    const points = clipEnvelope(clip, hit.param);
    if (hit.part === 'key') {
      this.grab(points, hit.index);
      return;
    }
    const t = Math.min(clip.length, Math.max(0, this.timeAt(event)));
    this.addOrGrab(points, t, envelopeValueAt(points, hit.param, t), clip.length);
  }

  get label(): string {
    return this.param === 'pan' ? 'Pan Envelope' : 'Volume Envelope';
  }

  protected override area(): EnvelopeArea | null {
    const rect = clipRects(this.view).find(({ clip }) => clip.id === this.owner);
    return rect ? clipEnvelopeArea(rect) : null;
  }

  protected override timeAt(event: PointerEvent): number {
    const { start } = findClip(this.initialState, this.owner)!;
    const frame = this.view.frameAt(this.view.pointIn(event).x);
    return this.view.snap(frame, { exclude: new Set([this.owner]), off: isFine(event) }) - start;
  }

  protected override write(points: Envelope): SessionState {
    return setClipEnvelope(this.initialState, this.owner, this.param, points);
  }

  /** Points at the same time are merged into one. Updates the index of the selected point. */
  protected override finish(event: PointerEvent): void {
    super.finish(event);
    const { doc } = this.view;
    const clip = findClip(doc.state, this.owner);
    const points = clip ? clipEnvelope(clip, this.param) : [];
    if (points.length < this.points.length) this.select(points.findIndex(({ t }) => t === this.time));
  }
}

export class MoveAutomationKeyframe extends MoveKeyframe {
  protected readonly addLabel = 'Add Automation Keyframe';
  protected readonly maxTime = Number.POSITIVE_INFINITY;

  constructor(view: MultitrackView, event: PointerEvent, hit: AutomationHit) {
    const { track } = hit.row;
    super(view, event, track.id, hit.param);
    const points = track.automation[hit.param];
    if (hit.part === 'autoKey') {
      this.grab(points, hit.index);
      return;
    }
    this.addOrGrab(points, Math.max(0, this.timeAt(event)), yToValue(this.area()!, hit.param, this.press.y));
  }

  get label(): string {
    return this.param === 'pan' ? 'Pan Automation' : 'Volume Automation';
  }

  protected override area(): EnvelopeArea | null {
    const row = this.view.rowOf(this.owner);
    return row ? automationArea(this.view, row) : null;
  }

  protected override timeAt(event: PointerEvent): number {
    return this.view.snap(this.view.frameAt(this.view.pointIn(event).x), { off: isFine(event) });
  }

  protected override write(points: Envelope): SessionState {
    return setTrackAutomation(this.initialState, this.owner, this.param, points);
  }
}
