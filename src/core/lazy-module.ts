/**
 * A lazily loaded part of the program. Its script is fetched as soon as the window is up. After `fetch`, `part` can
 * be used synchronously, as views need it.
 */
export class LazyModule<Part> {
  /** Undefined until it has come. */
  part?: Part;
  #coming?: Promise<Part>;
  readonly #load: () => Promise<Part>;

  constructor(load: () => Promise<Part>) {
    this.#load = load;
  }

  /** Loads it once, whoever asks. What could not be loaded is tried again. */
  fetch(): Promise<Part> {
    this.#coming ??= this.#receive();
    return this.#coming;
  }

  async #receive(): Promise<Part> {
    try {
      this.part = await this.#load();
      return this.part;
    } catch (error) {
      this.#coming = undefined;
      throw error;
    }
  }
}
