/** A lazily loaded module. Once `load` has resolved, `module` can be used synchronously, as views need it. */
export class LazyModule<Part> {
  /** Undefined until it is loaded. */
  module?: Part;
  #loading?: Promise<Part>;
  readonly #import: () => Promise<Part>;

  constructor(load: () => Promise<Part>) {
    this.#import = load;
  }

  /** Loads the module on the first call. After a failure, the next call tries again. */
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
