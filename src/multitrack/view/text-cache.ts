import { nameEnd, truncateName } from '../../core/file-names';
import { readCssVar } from '../../core/ui/colors';
import type { CrispCanvas } from '../../core/ui/crisp-canvas';

const maxBitmaps = 3000;
/** The outline on each side of a letter, which keeps it legible on any colour. */
const outlineWidth = 1.25;
const margin = 2;
const height = 16;

interface CachedText {
  readonly bitmap: OffscreenCanvas;
  readonly width: number;
}

/**
 * Draws outlined texts from cached bitmaps. A session has thousands of them, and drawing their outlines anew would take
 * longer than the rest of the frame.
 */
export class TextCache {
  readonly #canvas: CrispCanvas;
  readonly #bitmaps = new Map<string, CachedText>();
  readonly #widths = new Map<string, number>();
  readonly #truncated = new Map<string, string>();
  #dpr = 0;
  #color = '';

  constructor(canvas: CrispCanvas) {
    this.#canvas = canvas;
  }

  /** Draws a text. `x` is its left edge, `y` its vertical centre. */
  draw(text: string, x: number, y: number): void {
    if (!text) return;
    const { context, dpr } = this.#canvas;
    const { bitmap, width } = this.#bitmapOf(text);
    // Aligned to device pixels, or the bitmap would be blurred.
    const [left, top] = [x - margin, y - height / 2].map((place) => Math.round(place * dpr) / dpr);
    context.drawImage(bitmap, left, top, width, height);
  }

  width(text: string): number {
    let width = this.#widths.get(text);
    if (width === undefined) {
      if (this.#widths.size > maxBitmaps * 4) this.#widths.clear();
      this.#widths.set(text, (width = this.#canvas.context.measureText(text).width));
    }
    return width;
  }

  /**
   * Truncates a text to a width with an ellipsis before its last words, or at the end if these take more than half of
   * the width. Empty: not even a letter fits.
   */
  truncate(text: string, maxWidth: number): string {
    const full = this.width(text);
    if (full <= maxWidth) return text;
    const key = `${Math.floor(maxWidth)} ${text}`;
    let truncated = this.#truncated.get(key);
    if (truncated === undefined) {
      if (this.#truncated.size > maxBitmaps * 4) this.#truncated.clear();
      let characters = Math.max(0, Math.floor((text.length * maxWidth) / full));
      const nameEnding = nameEnd(text);
      const ending = this.width(nameEnding) < maxWidth / 2 ? nameEnding : '';
      const cut = () => `${truncateName(text, characters).trimEnd()}…${ending}`;
      while (characters > 0 && this.width(cut()) > maxWidth) characters--;
      this.#truncated.set(key, (truncated = characters > 0 ? cut() : ''));
    }
    return truncated;
  }

  #bitmapOf(text: string): CachedText {
    const { dpr, context } = this.#canvas;
    const color = readCssVar('--text-strong');
    const isStale = dpr !== this.#dpr || color !== this.#color;
    if (isStale || this.#bitmaps.size > maxBitmaps) this.#bitmaps.clear();
    this.#dpr = dpr;
    this.#color = color;
    let cached = this.#bitmaps.get(text);
    if (!cached) {
      const pixels = Math.ceil((this.width(text) + 2 * margin) * dpr);
      const bitmap = new OffscreenCanvas(Math.max(1, pixels), Math.ceil(height * dpr));
      const bitmapContext = bitmap.getContext('2d')!;
      bitmapContext.scale(dpr, dpr);
      bitmapContext.font = context.font;
      bitmapContext.textBaseline = 'middle';
      bitmapContext.lineJoin = 'round';
      bitmapContext.lineWidth = 2 * outlineWidth;
      bitmapContext.strokeStyle = readCssVar('--text-edge');
      bitmapContext.strokeText(text, margin, height / 2);
      bitmapContext.fillStyle = color;
      bitmapContext.fillText(text, margin, height / 2);
      this.#bitmaps.set(text, (cached = { bitmap, width: pixels / dpr }));
    }
    return cached;
  }
}
