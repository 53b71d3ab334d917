import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import './inline-job.css';

export interface JobTexts {
  /** The caption during the job. */
  readonly working: string;
  readonly cancelled?: string;
  /** The text before the reason of a failure. */
  readonly failed?: string;
}

/**
 * Runs jobs within a panel or a dialog, one at a time. Has a caption, which screen readers announce, a progress bar and
 * a button to cancel.
 */
export class InlineJob {
  readonly el: HTMLElement;
  readonly #bar: HTMLProgressElement;
  readonly #caption = buildElement('span.caption', { role: 'status' });
  readonly #cancel = buildButton('Cancel', () => this.cancel(), { hidden: true });
  readonly #onChange: () => void;
  #abortController: AbortController | null = null;

  /** `onChange` is called when a job starts and when it has ended. */
  constructor(label: string, onChange: () => void) {
    this.#bar = buildElement('progress', { max: 100, value: 0, hidden: true, 'aria-label': label });
    this.#onChange = onChange;
    this.el = buildElement('div.inline-job', this.#bar, this.#caption, this.#cancel);
  }

  get running(): boolean {
    return this.#abortController !== null;
  }

  get caption(): string {
    return this.#caption.textContent;
  }

  setCaption(text: string): void {
    this.#caption.textContent = text;
    this.#caption.title = text;
  }

  cancel(): void {
    this.#abortController?.abort();
  }

  /**
   * Runs a job, unless another one is running. If it fails or is cancelled, shows that in the caption and returns null.
   */
  async run<Result>(
    { working, cancelled = 'Cancelled. Nothing was changed.', failed = 'Failed' }: JobTexts,
    work: (signal: AbortSignal, onProgress: (fraction: number) => void) => Promise<Result>,
  ): Promise<Result | null> {
    if (this.running) return null;
    const { signal } = (this.#abortController = new AbortController());
    this.setCaption(working);
    const opener = document.activeElement;
    this.#show(true);
    // The pressed button is disabled during the job, and would lose the keyboard focus.
    if (opener?.matches(':disabled')) this.#cancel.focus({ preventScroll: true });
    try {
      const result = await work(signal, (fraction) => {
        this.#bar.value = Math.round(100 * fraction);
      });
      if (!signal.aborted) return result;
      this.setCaption(cancelled);
    } catch (error) {
      const isCancelled = signal.aborted || isCancellation(error);
      this.setCaption(isCancelled ? cancelled : `${failed}: ${failureText(error)}`);
    } finally {
      this.#abortController = null;
      const hadFocus = document.activeElement === this.#cancel;
      this.#show(false);
      if (hadFocus) (opener as HTMLElement).focus({ preventScroll: true });
    }
    return null;
  }

  #show(running: boolean): void {
    this.#bar.value = 0;
    this.#bar.hidden = !running;
    this.#cancel.hidden = !running;
    this.#onChange();
  }
}
