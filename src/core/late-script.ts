/**
 * A part of the program that the first picture does without. The page fetches its script as soon as the window stands;
 * after `fetch` the part is there at once, for those who can't wait, such as views.
 */
export class LateScript<Part> {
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
