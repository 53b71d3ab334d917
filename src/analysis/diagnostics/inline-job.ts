import { isCancellation } from '../../core/command';
import { failureText } from '../../core/failure-text';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import './inline-job.css';

export interface JobTexts {
  /** Stands in the line while the work goes on. */
  readonly working: string;
  readonly cancelled?: string;
  /** What stands before the reason of a failure. */
  readonly failed?: string;
}

/**
 * Work that goes on within a panel or a dialog, one piece at a time: a line that says how it stands, which is also read
 * out, a bar and a button that cancels it.
 */
export class InlineJob {
  readonly el: HTMLElement;
  readonly #bar: HTMLProgressElement;
  readonly #caption = buildElement('span.caption', { role: 'status' });
  readonly #cancel = buildButton('Cancel', () => this.cancel(), { hidden: true });
  readonly #onChange: () => void;
  #abortController: AbortController | null = null;

  /** `onChange` is called when work begins and when it has ended. */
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

  /** Does the work, unless some is under way. Answers null where it was cancelled or has failed, and says so. */
  async run<Result>(
    { working, cancelled = 'Cancelled. Nothing was changed.', failed = 'Failed' }: JobTexts,
    work: (signal: AbortSignal, onProgress: (fraction: number) => void) => Promise<Result>,
  ): Promise<Result | null> {
    if (this.running) return null;
    const { signal } = (this.#abortController = new AbortController());
    this.setCaption(working);
    const opener = document.activeElement;
    this.#show(true);
    // The button that was pressed is off meanwhile, which would leave the keyboard nowhere.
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
