import { UserError } from '../core/command';
import { notLoaded } from '../core/failure-text';

/**
 * A script for the audio thread, loaded before it is needed: a page that stays open all day must still play a file of
 * another sample rate when its server is gone or has a new version.
 */
export class KeptScript {
  readonly #url: string;
  #kept: Promise<string> | undefined;

  constructor(url: string) {
    this.#url = url;
  }

  /** Where the audio thread can load it. After a failure the next call tries again. */
  load(): Promise<string> {
    this.#kept ??= this.#keep().catch((error) => {
      this.#kept = undefined;
      throw error;
    });
    return this.#kept;
  }

  async #keep(): Promise<string> {
    // The development server's modules import others of its own.
    if (import.meta.env.DEV) return this.#url;
    const response = await fetch(this.#url).catch(() => {
      throw new UserError(notLoaded);
    });
    if (!response.ok) throw new Error(`Local audio module unavailable (${response.status})`);
    // Not as a Blob: WebKit's audio thread asks the page where one comes from, and on Linux the page may just then wait
    // for that thread.
    return `data:text/javascript;charset=utf-8,${encodeURIComponent(await response.text())}`;
  }
}
