import { clearFloats, copyFloats, floatAt, pointerTo, sanitizeSamples, setFloat } from '../kit/floats';
import {
  allocate,
  allocateFloats,
  closeInstance,
  defaultReserve,
  openInstance,
  release,
} from '../kit/memory';

const mostParameters = 128;
const dataSlots = 4;

/** Parameters change in steps of this many frames. Kernels interpolate gains and filters within a step. */
const stepFrames: i32 = 32;

/**
 * The base of all effects: smoothed parameters, tables from definitions, and blocks of any length. Kernels implement
 * `tune` and `render`, and allocate only in their constructors. Mind the type of literals there: `1 - gain` is an
 * integer, `<f32>1 - gain` is not.
 */
export abstract class Effect {
  /** The next effect when a whole chain is processed at once. */
  next: Effect | null = null;
  /** The target values, the current values, and their change per step. */
  private settings: usize = allocateFloats(mostParameters);
  private values: usize = allocateFloats(mostParameters);
  private paces: usize = allocateFloats(mostParameters);
  private tables: usize = allocate(4 * dataSlots);
  private tableLengths: usize = allocate(4 * dataSlots);
  /** Frames until the end of the current step. */
  private stepRest: i32 = 0;
  private stepsLeft: i32 = 0;
  private sliding: bool = false;
  private started: bool = false;

  constructor(
    /** Frames in a second. */
    readonly rate: f32,
    readonly channels: i32,
  ) {}

  /** The latency with the latest parameters, in frames. */
  latency(): i32 {
    return 0;
  }

  /** Empties delay lines, filters and envelopes. */
  clear(): void {}

  /** The duration of a change of parameters. */
  protected get slideSeconds(): f32 {
    return 0.05;
  }

  /**
   * Applies the parameters. `frames` is 0 if they are constant from here on. During a live change, it is the length of
   * the next step, at the end of which the values apply.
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

  /** The smoothed value of a parameter: for levels, times and frequencies. */
  protected value(index: i32): f32 {
    return floatAt(this.values, index);
  }

  /** The target value of a parameter: for choices, sizes, and everything that affects the latency. */
  protected setting(index: i32): f32 {
    return floatAt(this.settings, index);
  }

  /**
   * Frames until all parameters have reached their targets. Filter sections and others that can glide by themselves
   * may use the targets at once, and glide for this long, so that switches fade, too.
   */
  protected get slideFrames(): i32 {
    return this.sliding ? (this.stepsLeft + 1) * stepFrames : 0;
  }

  protected isOn(index: i32): bool {
    return this.setting(index) >= 0.5;
  }

  /** The smoothed state of a switch: 0 is off, 1 is on. */
  protected onShare(index: i32): f32 {
    return min<f32>(1, max<f32>(0, this.value(index)));
  }

  /** The address of the table in `slot`. 0: none yet. */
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

  /** Starts to move the values to their targets. */
  private slide(): void {
    this.stepsLeft = <i32>ceil((this.rate * this.slideSeconds) / <f32>stepFrames);
    this.sliding = true;
  }

  setTable(slot: i32, values: usize, count: i32): void {
    if (slot < 0 || slot >= dataSlots || count < 0) return;
    if (!openInstance(defaultReserve + 16 * count, changetype<usize>(this))) return;
    release(this.table(slot));
    const table = allocateFloats(count);
    copyFloats(table, values, count);
    sanitizeSamples(table, count);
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
    sanitizeSamples(samples, frames * this.channels);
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

  /** Sets all values to their targets. */
  private settle(): void {
    memory.copy(this.values, this.settings, mostParameters << 2);
    clearFloats(this.paces, mostParameters);
    this.sliding = false;
    this.stepRest = 0;
    this.stepsLeft = 0;
    this.tune(0);
  }

  private step(): void {
    if (this.stepsLeft == 0) return this.settle();
    const part: f32 = 1 / <f32>this.stepsLeft;
    for (let i = 0; i < mostParameters; i++) this.approach(i, part);
    this.stepsLeft--;
    this.stepRest = stepFrames;
    this.tune(stepFrames);
  }

  /**
   * Moves a value on a smooth curve that continues its current slope and ends with a slope of 0 at the target: a
   * corner in the curve of a delay would click.
   */
  private approach(index: i32, part: f32): void {
    const setting = this.setting(index);
    const way = setting - this.value(index);
    if (way == 0) return setFloat(this.paces, index, 0);
    // Steeper slopes would overshoot.
    const ahead = min<f32>(3, max<f32>(0, floatAt(this.paces, index) / (part * way)));
    const rest: f32 = 1 - part;
    const moved = part * (ahead * rest * rest + part * (3 - 2 * part));
    const pace = rest * (ahead * (1 - 3 * part) + 6 * part);
    setFloat(this.values, index, part < 1 ? setting - (1 - moved) * way : setting);
    setFloat(this.paces, index, part * pace * way);
  }
}
