/**
 * A lazily loaded part of the program. Its script is fetched as soon as the window is up. After `fetch`, `part` can
 * be used synchronously, as views need it.
 */
export class LazyModule<Part> {
  /** Undefined until it has come. */
  module?: Part;
  #loading?: Promise<Part>;
  readonly #import: () => Promise<Part>;

  constructor(load: () => Promise<Part>) {
    this.#import = load;
  }

  /** Loads it once, whoever asks. What could not be loaded is tried again. */
  load(): Promise<Part> {
    this.#loading ??= this.#start();
    return this.#loading;
  }

  async #start(): Promise<Part> {
    try {
      this.module = await this.#import();
      return this.module;
    } catch (error) {
      this.#loading = undefined;
      throw error;
    }
  }
}
