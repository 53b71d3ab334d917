import { nameEnd, truncateName } from '../../core/file-names';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';

const mostStamps = 3000;
/** On each side of a light letter, which so can be made out on every colour. */
const edgeWidth = 1.25;
const margin = 2;
const height = 16;

interface Stamp {
  readonly picture: OffscreenCanvas;
  readonly width: number;
}

/**
 * Words on coloured bands. A session has thousands of them, and to draw their edges anew would take longer than all the
 * rest of a frame: each text is drawn once and then stamped.
 */
export class TextStamps {
  readonly #canvas: CrispCanvas;
  readonly #stamps = new Map<string, Stamp>();
  readonly #widths = new Map<string, number>();
  readonly #shortened = new Map<string, string>();
  #dpr = 0;
  #color = '';

  constructor(canvas: CrispCanvas) {
    this.#canvas = canvas;
  }

  /** Stamps the text, its left end at `x` and its middle at `y`. */
  draw(text: string, x: number, y: number): void {
    if (!text) return;
    const { context, dpr } = this.#canvas;
    const { picture, width } = this.#stampOf(text);
    // On whole device pixels, or it would be blurred.
    const [left, top] = [x - margin, y - height / 2].map((place) => Math.round(place * dpr) / dpr);
    context.drawImage(picture, left, top, width, height);
  }

  width(text: string): number {
    let width = this.#widths.get(text);
    if (width === undefined) {
      if (this.#widths.size > mostStamps * 4) this.#widths.clear();
      this.#widths.set(text, (width = this.#canvas.context.measureText(text).width));
    }
    return width;
  }

  /**
   * The text, with dots where it is too long: before its last words, or at the end where those take more than half of the
   * room. Empty where not even a letter has room.
   */
  shorten(text: string, room: number): string {
    const full = this.width(text);
    if (full <= room) return text;
    const key = `${Math.floor(room)} ${text}`;
    let short = this.#shortened.get(key);
    if (short === undefined) {
      if (this.#shortened.size > mostStamps * 4) this.#shortened.clear();
      let letters = Math.max(0, Math.floor((text.length * room) / full));
      const words = nameEnd(text);
      const end = this.width(words) < room / 2 ? words : '';
      const cut = () => `${truncateName(text, letters).trimEnd()}…${end}`;
      while (letters > 0 && this.width(cut()) > room) letters--;
      this.#shortened.set(key, (short = letters > 0 ? cut() : ''));
    }
    return short;
  }

  #stampOf(text: string): Stamp {
    const { dpr, context } = this.#canvas;
    const color = readCssVar('--text-strong');
    const isStale = dpr !== this.#dpr || color !== this.#color;
    if (isStale || this.#stamps.size > mostStamps) this.#stamps.clear();
    this.#dpr = dpr;
    this.#color = color;
    let stamp = this.#stamps.get(text);
    if (!stamp) {
      const pixels = Math.ceil((this.width(text) + 2 * margin) * dpr);
      const picture = new OffscreenCanvas(Math.max(1, pixels), Math.ceil(height * dpr));
      const ink = picture.getContext('2d')!;
      ink.scale(dpr, dpr);
      ink.font = context.font;
      ink.textBaseline = 'middle';
      ink.lineJoin = 'round';
      ink.lineWidth = 2 * edgeWidth;
      ink.strokeStyle = readCssVar('--text-edge');
      ink.strokeText(text, margin, height / 2);
      ink.fillStyle = color;
      ink.fillText(text, margin, height / 2);
      this.#stamps.set(text, (stamp = { picture, width: pixels / dpr }));
    }
    return stamp;
  }
}
