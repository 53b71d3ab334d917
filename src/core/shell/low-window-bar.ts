import type { App } from '../app';
import { oncePerFrame } from '../ui/animation-frames';
import { buildElement } from '../ui/element';
import './low-window-bar.css';
import { createTransportBar } from './transport-bar';

/** Time and transport controls in the toolbar, for windows that are too low for a transport bar below the editor. */
export class LowWindowBar {
  readonly el = buildElement('div.low-window-bar', { hidden: true });
  readonly #app: App;
  #bar: ReturnType<typeof createTransportBar> | null = null;
  readonly #tick = oncePerFrame(() => {
    if (!this.#bar) return;
    this.#bar.tick();
    if (this.#app.engine.playing || this.#app.recording) this.#tick();
  });

  constructor(app: App) {
    this.#app = app;
    app.on('doc-change', (document, { kind }) => {
      if (document === app.active && kind === 'cursor') this.#tick();
    });
  }

  update(): void {
    const { lowWindow } = this.#app;
    this.el.hidden = !lowWindow;
    if (lowWindow && !this.#bar) {
      this.#bar = createTransportBar(this.#app);
      this.el.append(this.#bar.el);
    } else if (!lowWindow && this.#bar) {
      this.#bar.el.remove();
      this.#bar = null;
    }
    this.#bar?.update();
    this.#tick();
  }
}
