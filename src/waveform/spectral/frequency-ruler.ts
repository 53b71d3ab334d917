import { readCssVar } from '../../core/ui/colors';
import { CrispCanvas, canvasLabelFont } from '../../core/ui/crisp-canvas';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { frequencyTicks, minLogFrequency } from '../../core/ui/plot/frequency-scale';
import { pixelsPerUnit } from '../../timeline/lane-wheel';
import { resetFrequency, setSpectralViewRange, zoomFrequency } from './view-range';
import type { SpectralViewport } from './viewport';

const zoomPerPixel = 1.0025;
/** The height of the settings button and the unit, where no labels are drawn. */
const headerHeight = 26;
const labelMargin = 8;
const narrowWidth = 40;

/** The frequency axis of the spectrogram. The wheel zooms it, dragging scrolls it, and a double click resets it. */
export class FrequencyRuler {
  readonly canvas = new CrispCanvas('spec-ruler');
  readonly hitArea = buildElement('div.spec-ruler-hit', {
    title: 'Frequency ruler: scroll to zoom, drag to scroll, double-click to show all frequencies',
  });
  readonly #viewport: SpectralViewport;
  /**
   * The cache key of the drawing: the ruler is not redrawn while the view scrolls in time, since drawing text is slow.
   */
  #drawnKey = '';

  constructor(viewport: SpectralViewport) {
    this.#viewport = viewport;
    const { app, doc } = viewport.view;
    this.hitArea.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault();
        const pixels = event.deltaY * pixelsPerUnit(event, this.hitArea);
        zoomFrequency(app, doc, zoomPerPixel ** pixels, viewport.positionAt(event)?.frequency);
      },
      { passive: false },
    );
    this.hitArea.addEventListener('dblclick', () => resetFrequency(app, doc));
    // A reset of the GPU clears the canvas.
    this.canvas.el.addEventListener('contextrestored', () => {
      this.#drawnKey = '';
    });
    onDrag(this.hitArea, (press) => this.#startScrolling(press.clientY));
  }

  draw(): void {
    const { canvas } = this;
    const { context, width, height, dpr } = canvas;
    const scale = this.#viewport.scale();
    const lanes = this.#viewport.lanes();
    const { log, lo, hi } = scale;
    const key = [log, lo, hi, lanes.length, width, height, dpr, readCssVar('--text-dim')].join();
    if (key === this.#drawnKey) return;
    this.#drawnKey = key;
    canvas.clear();
    context.font = canvasLabelFont;
    context.textBaseline = 'middle';
    for (const { top, bottom } of lanes) {
      for (const { y, label } of frequencyTicks(scale, bottom - top, 16)) {
        if (y < labelMargin || top + y < headerHeight) continue;
        canvas.horizontalLine(readCssVar('--text-faint'), top + y, 0, 4);
        context.fillStyle = readCssVar('--text-dim');
        context.fillText(label, 6, top + y);
      }
    }
    // On phones, the settings button takes the whole width.
    if (width < narrowWidth) return;
    context.fillStyle = readCssVar('--text-dim');
    context.fillText('Hz', 6, 12);
  }

  #startScrolling(startY: number) {
    const { app, doc } = this.#viewport.view;
    const scale = this.#viewport.scale();
    const [{ top, bottom }] = this.#viewport.lanes();
    const nyquist = doc.sampleRate / 2;
    const maxShift = scale.toFrac(nyquist) - 1;
    const minShift = scale.toFrac(scale.log ? minLogFrequency : 0);
    return {
      move: ({ clientY }: PointerEvent) => {
        const moved = (clientY - startY) / (bottom - top);
        const shift = Math.min(maxShift, Math.max(minShift, moved));
        setSpectralViewRange(app, doc, scale.toHz(shift), scale.toHz(1 + shift));
      },
    };
  }
}
