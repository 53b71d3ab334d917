import { canvasLabelFont } from '../element';

/** Draws the whole plot, in layout pixels. */
export type DrawPlot = (context: CanvasRenderingContext2D, width: number, height: number) => void;

export interface Plot {
  /** The group that holds both. */
  readonly el: HTMLElement;
  readonly canvas: HTMLCanvasElement;
  /** Lies over the canvas, for handles. */
  readonly layer: HTMLElement;
  /** Draws at the next display frame, however often it is called before. */
  redraw(): void;
}

export function createPlot(className: string, label: string, draw: DrawPlot): Plot {
  void [className, label, draw, canvasLabelFont];
  throw new Error('Not there yet');
}
