import { dragThreshold } from '../../core/ui/drag';
import type { Lane } from '../view/lanes';
import { healSpot } from './healing';
import { getSpectralSelection, setSpectralSelection } from './selection';
import { getSpectralSettings } from './settings';
import { addBrushDot, type BrushShape, type SpectralSelection, type SpectralShape } from './shapes';
import type { SpectralTool } from './tools';
import type { SpectralPosition, SpectralViewport } from './viewport';

const lassoSpacing = 2;

/** A drag with one of the spectral tools. */
export class SpectralDrag {
  readonly tool: SpectralTool;
  readonly shape: SpectralShape;
  readonly #viewport: SpectralViewport;
  /** The selection that the new shape is added to. Null: the shape replaces it. */
  readonly #previousSelection: SpectralSelection | null;
  readonly #start: SpectralPosition;
  #last: SpectralPosition;
  readonly #threshold: number;
  #moved: boolean;

  constructor(viewport: SpectralViewport, tool: SpectralTool, start: SpectralPosition, press: PointerEvent) {
    const { app, doc } = viewport.view;
    this.#viewport = viewport;
    this.tool = tool;
    this.#previousSelection = press.shiftKey && tool !== 'heal' ? getSpectralSelection(app, doc) : null;
    this.#start = this.#last = start;
    this.#threshold = dragThreshold(press);
    this.shape = startShape(viewport, tool, start);
    this.#moved = this.shape.type === 'brush';
  }

  /**
   * Whether the pointer has moved beyond the threshold of a click. Always true for brushes, whose clicks paint a dot.
   */
  get started(): boolean {
    return this.#moved;
  }

  /** Whether the shape is added to the selection instead of replacing it. */
  get addsToSelection(): boolean {
    return this.#previousSelection !== null;
  }

  /** The lane where the drag began, which it can't leave. */
  get lane(): Lane {
    return this.#start.lane;
  }

  move(position: SpectralPosition): void {
    const { x, y, frame, frequency } = position;
    this.#moved ||= Math.abs(x - this.#start.x) + Math.abs(y - this.#start.y) > this.#threshold;
    const { shape } = this;
    if (shape.type === 'rect') {
      const { frame: startFrame, frequency: startFrequency } = this.#start;
      shape.t0 = Math.min(startFrame, frame);
      shape.t1 = Math.max(startFrame, frame);
      shape.f0 = Math.min(startFrequency, frequency);
      shape.f1 = Math.max(startFrequency, frequency);
    } else if (shape.type === 'brush') {
      addBrushDot(shape, frame, frequency);
    } else if (Math.abs(x - this.#last.x) + Math.abs(y - this.#last.y) > lassoSpacing) {
      shape.points.push([frame, frequency]);
    } else return;
    this.#last = position;
  }

  /** Completes the drag on release: selects or heals, or moves the playhead after a click. */
  end(): void {
    const { view } = this.#viewport;
    const { app, doc } = view;
    const { shape } = this;
    if (!this.#moved || (shape.type === 'poly' && shape.points.length < 3)) {
      setSpectralSelection(app, doc, null);
      const frame = Math.min(doc.length, Math.max(0, Math.round(this.#start.frame)));
      doc.setSelection(frame, frame);
      view.seek(frame);
      return;
    }
    const { channels } = doc.selection;
    if (this.tool === 'heal') {
      void healSpot(app, doc, { channels, shapes: [shape] });
      return;
    }
    setSpectralSelection(app, doc, { channels, shapes: [...(this.#previousSelection?.shapes ?? []), shape] });
    // As after a time selection, playback starts at the selection.
    if (!app.transport.plays(doc)) doc.setCursor(doc.selection.start);
  }
}

function startShape(viewport: SpectralViewport, tool: SpectralTool, start: SpectralPosition): SpectralShape {
  const { frame, frequency, lane } = start;
  const scale = viewport.scale();
  switch (tool) {
    case 'marquee':
      return { type: 'rect', t0: frame, t1: frame, f0: frequency, f1: frequency };
    case 'lasso':
      return { type: 'poly', points: [[frame, frequency]], log: scale.log };
    default: {
      const { brushSize, brushOpacity } = getSpectralSettings(viewport.view.app.prefs);
      const radius = brushSize / 2;
      const span = scale.log ? Math.log2(scale.hi / scale.lo) : scale.hi - scale.lo;
      const shape: BrushShape = {
        type: 'brush',
        dots: [],
        rt: Math.max(1, radius * viewport.view.fpp),
        rf: (span * radius) / (lane.bottom - lane.top),
        log: scale.log,
        opacity: tool === 'heal' ? 1 : brushOpacity,
      };
      return addBrushDot(shape, frame, frequency);
    }
  }
}
