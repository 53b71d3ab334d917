import { readCssVar } from '../colors';
import { canvasLabelFont } from '../crisp-canvas';

export type PlotPoint = readonly [x: number, y: number];

export interface PlotLabel {
  readonly text: string;
  readonly x: number;
  /** The top of the text. */
  readonly y: number;
  readonly align: CanvasTextAlign;
}

interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

const lineHeight = 11;

/** Labels that are drawn after all curves of a plot, at positions that no curve crosses. */
export class PlotLabels {
  readonly #labels: PlotLabel[] = [];
  readonly #curves: (readonly PlotPoint[])[] = [];

  constructor(private readonly context: CanvasRenderingContext2D) {}

  add(label: PlotLabel): this {
    this.#labels.push(label);
    return this;
  }

  avoid(curve: readonly PlotPoint[]): void {
    this.#curves.push(curve);
  }

  draw(): void {
    if (this.#labels.length === 0) return;
    const { context } = this;
    context.font = canvasLabelFont;
    context.fillStyle = readCssVar('--text-dim');
    context.textBaseline = 'top';
    for (const label of this.#labels) {
      const { text, x, y, align } = this.#place(label);
      context.textAlign = align;
      context.fillText(text, x, y);
    }
  }

  /** Returns the position of a label beside its grid line, or on the other side if only that one is free. */
  #place(label: PlotLabel): PlotLabel {
    if (this.#curves.length === 0) return label;
    const width = this.context.measureText(label.text).width;
    const { x, y, align } = label;
    const places = [label, { ...label, y: y - lineHeight - 4 }];
    if (align === 'left') places.push({ ...label, x: x - width - 6 });
    return places.find((place) => this.#isFree(boxOf(place, width))) ?? label;
  }

  #isFree(box: Box): boolean {
    if (box.left < 0 || box.top < 0) return false;
    return !this.#curves.some((curve) => crossesBox(curve, box));
  }
}

function boxOf({ x, y, align }: PlotLabel, width: number): Box {
  const left = x - { right: width, end: width, center: width / 2, left: 0, start: 0 }[align];
  return { left, right: left + width, top: y, bottom: y + lineHeight };
}

/** Whether a polyline, whose points are ordered by x, crosses a box. */
function crossesBox(curve: readonly PlotPoint[], { left, right, top, bottom }: Box): boolean {
  return curve.some(([x, y], i) => {
    const [earlierX, earlierY] = curve[i - 1] ?? [x, y];
    const from = Math.max(left, Math.min(x, earlierX));
    const to = Math.min(right, Math.max(x, earlierX));
    if (!(from <= to)) return false;
    const yAt = (at: number) => y + ((earlierY - y) * (at - x)) / (earlierX - x);
    const [start, end] = x === earlierX ? [y, earlierY] : [yAt(from), yAt(to)];
    return Math.max(start, end) > top && Math.min(start, end) < bottom;
  });
}
