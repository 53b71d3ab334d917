import { admitSamples, copyFloats, floatAt, pointerTo, setFloat } from '../kit/floats';
import { allocate, allocateFloats, closeInstance, openInstance, release, usualNeed } from '../kit/memory';

const mostParameters = 128;
const dataSlots = 4;

/** Parameters move in steps of this many frames, and kernels slide their gains and filters across a step. */
const stepFrames: i32 = 32;
const slideSeconds: f32 = 0.02;

/**
 * What all effects share: the parameters with their smoothing, the tables that definitions send, and blocks of
 * any length. A kernel says what it does in `tune` and `render`; it allocates in its constructor alone.
 */
export abstract class Effect {
  /** The values as they were set, and as they sound at this moment. */
  private settings: usize = allocateFloats(mostParameters);
  private values: usize = allocateFloats(mostParameters);
  private slopes: usize = allocateFloats(mostParameters);
  private tables: usize = allocate(4 * dataSlots);
  private tableLengths: usize = allocate(4 * dataSlots);
  /** Frames until the step under way ends. */
  private stepRest: i32 = 0;
  private stepsLeft: i32 = 0;
  private sliding: bool = false;
  private started: bool = false;

  constructor(
    /** Frames in a second. */
    readonly rate: f32,
    readonly channels: i32,
  ) {}

  /** How many frames the output lags behind the input with the parameters last set. */
  latency(): i32 {
    return 0;
  }

  /** Empties delay lines, filters and envelopes. */
  clear(): void {}

  /**
   * Takes the parameters over. `frames` is 0 when they hold still from here on; while a live change slides it
   * is the length of the next step, at whose end the values hold.
   */
  tune(_frames: i32): void {}

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  abstract render(samples: usize, stride: usize, frames: i32): void;

  /** Writes up to 64 live values for the effect's dialog and answers how many. */
  readout(_out: usize): i32 {
    return 0;
  }

  /**
   * A table has arrived in `slot`. For kernels that work on tables ahead. `tune` follows step by step, as for a
   * parameter, so that what the table says can fade in.
   */
  protected accept(_slot: i32): void {}

  /** Parameter `index` on its way to where it was set: for levels, times and frequencies. */
  protected value(index: i32): f32 {
    return floatAt(this.values, index);
  }

  /** Parameter `index` as it was set: for choices, sizes and what the latency depends on. */
  protected setting(index: i32): f32 {
    return floatAt(this.settings, index);
  }

  /**
   * Frames until all parameters have arrived, 0 when they have. What glides by itself, as filter sections do, can
   * aim at the settings from the start and take so long: a switch then fades like everything else.
   */
  protected get slideFrames(): i32 {
    return this.sliding ? (this.stepsLeft + 1) * stepFrames : 0;
  }

  protected isOn(index: i32): bool {
    return this.setting(index) >= 0.5;
  }

  /** A switch on its way from 0, off, to 1, on. */
  protected onShare(index: i32): f32 {
    return min<f32>(1, max<f32>(0, this.value(index)));
  }

  /** The floats of the table in `slot`; 0 while none has arrived. */
  protected table(slot: i32): usize {
    return load<u32>(pointerTo(this.tables, slot));
  }

  protected tableLength(slot: i32): i32 {
    return load<i32>(pointerTo(this.tableLengths, slot));
  }

  set(index: i32, value: f32): void {
    if (index < 0 || index >= mostParameters || !isFinite(value) || this.setting(index) == value) return;
    setFloat(this.settings, index, value);
    if (this.started) this.slide();
  }

  /** From here on the values move to the settings. */
  private slide(): void {
    const steps = <i32>ceil((this.rate * slideSeconds) / <f32>stepFrames);
    for (let i = 0; i < mostParameters; i++) {
      const slope = (this.setting(i) - this.value(i)) / <f32>steps;
      setFloat(this.slopes, i, slope);
    }
    this.stepsLeft = steps;
    this.sliding = true;
  }

  setTable(slot: i32, values: usize, count: i32): void {
    if (slot < 0 || slot >= dataSlots || count < 0) return;
    if (!openInstance(usualNeed + 16 * count, changetype<usize>(this))) return;
    release(this.table(slot));
    const table = allocateFloats(count);
    copyFloats(table, values, count);
    admitSamples(table, count);
    store<u32>(pointerTo(this.tables, slot), <u32>table);
    store<i32>(pointerTo(this.tableLengths, slot), count);
    this.accept(slot);
    closeInstance(this);
    if (this.started) this.slide();
  }

  reset(): void {
    this.clear();
    this.started = false;
  }

  process(samples: usize, frames: i32): void {
    admitSamples(samples, frames * this.channels);
    if (!this.started) this.start();
    const stride = pointerTo(0, frames);
    while (frames > 0) {
      if (this.sliding && this.stepRest == 0) this.step();
      const count = this.sliding ? min(frames, this.stepRest) : frames;
      this.render(samples, stride, count);
      if (this.sliding) this.stepRest -= count;
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private start(): void {
    this.started = true;
    this.settle();
  }

  /** The parameters have arrived. */
  private settle(): void {
    memory.copy(this.values, this.settings, mostParameters << 2);
    this.sliding = false;
    this.stepRest = 0;
    this.stepsLeft = 0;
    this.tune(0);
  }

  private slope(index: i32): f32 {
    return floatAt(this.slopes, index);
  }

  private step(): void {
    if (this.stepsLeft == 0) return this.settle();
    this.stepsLeft--;
    this.stepRest = stepFrames;
    for (let i = 0; i < mostParameters; i++) {
      const value = this.stepsLeft ? this.value(i) + this.slope(i) : this.setting(i);
      setFloat(this.values, i, value);
    }
    this.tune(stepFrames);
  }
}
