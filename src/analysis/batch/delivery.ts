import type { App } from '../../core/app';
import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { buildButton } from '../../core/ui/button';
import type { ExportTarget } from './export-target';

/**
 * Delivers the files of finished runs. Files whose download failed are kept, and `button` sends them again without
 * another run.
 */
export class Delivery {
  readonly button = buildButton('Download Again', () => this.#send(), { hidden: true });
  readonly #app: App;
  #pending: { target: ExportTarget; archive: string }[] = [];

  constructor(app: App) {
    this.#app = app;
  }

  async finish(target: ExportTarget, archive: string): Promise<void> {
    this.#pending.push({ target, archive });
    await this.#send();
  }

  async #send(): Promise<void> {
    const sending = this.#pending;
    this.#pending = [];
    this.button.hidden = true;
    for (const delivery of sending) {
      try {
        await delivery.target.finish(delivery.archive);
      } catch (error) {
        this.#pending.push(delivery);
        if (isCancellation(error)) continue;
        console.error(error);
        const reason = failureText(error).replace(/\.?$/, '.');
        this.#app.notify(`The files could not be downloaded: ${reason}`, { error: true });
      }
    }
    this.button.hidden = this.#pending.length === 0;
  }
}
