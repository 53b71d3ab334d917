import { readCssVar } from '../../core/ui/colors';
import { CrispCanvas, canvasLabelFont } from '../../core/ui/crisp-canvas';
import { onDrag } from '../../core/ui/drag';
import { buildElement } from '../../core/ui/element';
import { frequencyTicks, minLogFrequency } from '../../core/ui/plot/frequency-scale';
import { pixelsPerUnit } from '../../timeline/lane-wheel';
import { resetFrequency, setSpectralViewRange, zoomFrequency } from './view-range';
import type { SpectralBand } from './viewport';

const zoomPerPixel = 1.0025;
/** The settings button and the unit stand above all labels. */
const headHeight = 26;
const laneGap = 8;
const narrowWidth = 40;

/** The frequencies beside the spectrogram. Turning, dragging and double clicks zoom and scroll them. */
export class FrequencyRuler {
  readonly canvas = new CrispCanvas('spec-ruler');
  readonly hitArea = buildElement('div.spec-ruler-hit', {
    title: 'Frequency ruler: scroll to zoom, drag to scroll, double-click to show all frequencies',
  });
  readonly #band: SpectralBand;
  /** What the ruler shows: scrolling in time leaves it as it is, and text takes long to draw. */
  #drawn = '';

  constructor(band: SpectralBand) {
    this.#band = band;
    const { app, doc } = band.view;
    this.hitArea.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault();
        const pixels = event.deltaY * pixelsPerUnit(event, this.hitArea);
        zoomFrequency(app, doc, zoomPerPixel ** pixels, band.placeOf(event)?.frequency);
      },
      { passive: false },
    );
    this.hitArea.addEventListener('dblclick', () => resetFrequency(app, doc));
    // The GPU was reset, and what was drawn is gone.
    this.canvas.el.addEventListener('contextrestored', () => {
      this.#drawn = '';
    });
    onDrag(this.hitArea, (press) => this.#startScrolling(press.clientY));
  }

  draw(): void {
    const { canvas } = this;
    const { context, width, height, dpr } = canvas;
    const scale = this.#band.scale();
    const lanes = this.#band.lanes();
    const { log, lo, hi } = scale;
    const key = [log, lo, hi, lanes.length, width, height, dpr, readCssVar('--text-dim')].join();
    if (key === this.#drawn) return;
    this.#drawn = key;
    canvas.clear();
    context.font = canvasLabelFont;
    context.textBaseline = 'middle';
    for (const { top, bottom } of lanes) {
      for (const { y, label } of frequencyTicks(scale, bottom - top, 16)) {
        if (y < laneGap || top + y < headHeight) continue;
        canvas.horizontalLine(readCssVar('--text-faint'), top + y, 0, 4);
        context.fillStyle = readCssVar('--text-dim');
        context.fillText(label, 6, top + y);
      }
    }
    // On a phone the settings button takes all of the width.
    if (width < narrowWidth) return;
    context.fillStyle = readCssVar('--text-dim');
    context.fillText('Hz', 6, 12);
  }

  #startScrolling(startY: number) {
    const { app, doc } = this.#band.view;
    const scale = this.#band.scale();
    const [{ top, bottom }] = this.#band.lanes();
    const nyquist = doc.sampleRate / 2;
    const atTop = scale.toFrac(nyquist) - 1;
    const atBottom = scale.toFrac(scale.log ? minLogFrequency : 0);
    return {
      move: ({ clientY }: PointerEvent) => {
        const moved = (clientY - startY) / (bottom - top);
        const shift = Math.min(atTop, Math.max(atBottom, moved));
        setSpectralViewRange(app, doc, scale.toHz(shift), scale.toHz(1 + shift));
      },
    };
  }
}
