/**
 * A part of the program that the first picture does without. The page fetches its script as soon as the window stands;
 * after `fetch` the part is there at once, for those who can't wait, such as views.
 */
export class LateScript<Part> {
  /** Undefined until it has been fetched. */
  part?: Part;
  readonly #load: () => Promise<Part>;

  constructor(load: () => Promise<Part>) {
    this.#load = load;
  }

  async fetch(): Promise<Part> {
    this.part ??= await this.#load();
    return this.part;
  }
}
