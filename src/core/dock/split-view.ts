import { isMainPress } from '../ui/drag';
import { buildElement } from '../ui/element';
import { arrangeChildren } from './arrange-children';
import type { LayoutNode, LayoutSplit } from './layout';

/** The element of a layout node. */
export interface NodeView {
  readonly el: HTMLElement;
  update(): void;
}

const minPanelSize = 80;
const keyStep = 10;
const largeKeyStep = 50;

/** The element of a row or column, with splitters between its children. */
export class SplitView implements NodeView {
  readonly el: HTMLElement;
  readonly #split: LayoutSplit;
  readonly #viewOf: (node: LayoutNode) => NodeView;
  readonly #onResized: () => void;
  readonly #splitters: HTMLElement[] = [];

  /** `onResized` is called when a drag of a splitter ends, and after each key press on one. */
  constructor(split: LayoutSplit, viewOf: (node: LayoutNode) => NodeView, onResized: () => void) {
    this.el = buildElement(`div.dock-${split.t}`);
    this.#split = split;
    this.#viewOf = viewOf;
    this.#onResized = onResized;
  }

  update(): void {
    const children = this.#split.c.map(this.#viewOf);
    const elements = children.flatMap(({ el }, index) =>
      index === 0 ? [el] : [(this.#splitters[index] ??= this.#createSplitter(index)), el],
    );
    arrangeChildren(this.el, elements, () => children.forEach((child) => child.update()));
    this.#applyWeights();
  }

  #applyWeights(): void {
    const { s: weights } = this.#split;
    const total = weights.reduce((sum, weight) => sum + weight, 0);
    weights.forEach((weight, index) => {
      const child = this.el.children[index * 2] as HTMLElement;
      // Far above 1: a maximized child must fill the space alone, and factors below 1 would not.
      child.style.flexGrow = String((weight / total) * 1000);
      const share = weight / (weight + weights[index + 1]);
      this.#splitters[index + 1]?.setAttribute('aria-valuenow', String(Math.round(share * 100)));
    });
  }

  /** The splitter between the children `index - 1` and `index`, which resizes these two. */
  #createSplitter(index: number): HTMLElement {
    const inRow = this.#split.t === 'row';
    return buildElement('div.dock-splitter', {
      role: 'separator',
      tabindex: 0,
      'aria-label': 'Resize panels',
      'aria-orientation': inRow ? 'vertical' : 'horizontal',
      onpointerdown: (event: PointerEvent) => isMainPress(event) && this.#drag(index, event),
      onkeydown: (event: KeyboardEvent) => {
        const direction = [inRow ? 'ArrowLeft' : 'ArrowUp', inRow ? 'ArrowRight' : 'ArrowDown'].indexOf(
          event.key,
        );
        if (direction < 0) return;
        event.preventDefault();
        event.stopPropagation();
        const step = event.shiftKey ? largeKeyStep : keyStep;
        this.#resize(index, this.#sizeOf(index - 1) + (direction === 0 ? -step : step));
        this.#onResized();
      },
    });
  }

  #drag(index: number, press: PointerEvent): void {
    const splitter = this.#splitters[index];
    const position = ({ clientX, clientY }: PointerEvent) => (this.#split.t === 'row' ? clientX : clientY);
    const offset = this.#sizeOf(index - 1) - position(press);
    const follow = (event: PointerEvent) => this.#resize(index, offset + position(event));
    const release = () => {
      splitter.removeEventListener('pointermove', follow);
      splitter.classList.remove('active');
      this.#onResized();
    };
    splitter.setPointerCapture(press.pointerId);
    splitter.classList.add('active');
    splitter.addEventListener('pointermove', follow);
    splitter.addEventListener('lostpointercapture', release, { once: true });
  }

  /** Sets the size in pixels of the child before a splitter. Both neighbours keep a minimum size. */
  #resize(index: number, wanted: number): void {
    const { s: weights } = this.#split;
    const both = this.#sizeOf(index - 1) + this.#sizeOf(index);
    const minSize = Math.min(minPanelSize, both / 2);
    const size = Math.min(both - minSize, Math.max(minSize, wanted));
    const weight = weights[index - 1] + weights[index];
    weights[index - 1] = (weight * size) / both;
    weights[index] = weight - weights[index - 1];
    this.#applyWeights();
  }

  #sizeOf(index: number): number {
    const { width, height } = this.el.children[index * 2].getBoundingClientRect();
    return this.#split.t === 'row' ? width : height;
  }
}
