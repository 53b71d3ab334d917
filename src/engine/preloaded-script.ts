import { UserError } from '../core/command';
import { loadFailedText } from '../core/failure-text';

/**
 * A preloaded script for the audio thread. A page that stays open all day must still be able to open another output
 * stream when its server is gone or has a new version.
 */
export class PreloadedScript {
  readonly #url: string;
  #loading: Promise<string> | undefined;

  constructor(url: string) {
    this.#url = url;
  }

  /** Returns a URL for the audio thread. After a failure, the next call tries again. */
  load(): Promise<string> {
    this.#loading ??= this.#fetch().catch((error) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }

  async #fetch(): Promise<string> {
    // Modules of the development server import others, so they can't be inlined.
    if (import.meta.env.DEV) return this.#url;
    const response = await fetch(this.#url).catch(() => {
      throw new UserError(loadFailedText);
    });
    if (!response.ok) throw new Error(`Local audio module unavailable (${response.status})`);
    // Not a Blob URL: WebKit's audio thread asks the page to resolve it, and on Linux the page may be waiting for that
    // thread.
    return `data:text/javascript;charset=utf-8,${encodeURIComponent(await response.text())}`;
  }
}
