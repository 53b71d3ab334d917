import { clearFloats, copyFloats, floatAt, pointerTo, sanitizeSamples, setFloat } from '../kit/floats';
import {
  allocate,
  allocateFloats,
  closeInstance,
  defaultReserve,
  openInstance,
  release,
} from '../kit/memory';

const maxParameters = 128;
const tableSlots = 4;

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
  private settings: usize = allocateFloats(maxParameters);
  private values: usize = allocateFloats(maxParameters);
  private slopes: usize = allocateFloats(maxParameters);
  private tables: usize = allocate(4 * tableSlots);
  private tableLengths: usize = allocate(4 * tableSlots);
  /** Frames until the end of the current step. */
  private stepFramesLeft: i32 = 0;
  private stepsLeft: i32 = 0;
  private ramping: bool = false;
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
  protected get rampSeconds(): f32 {
    return 0.05;
  }

  /**
   * Applies the parameters. `frames` is 0 if they are constant from here on. During a live change, it is the length of
   * the next step, at the end of which the values apply.
   */
  tune(_frames: i32): void {}

  /** Processes `frames` frames in place. Channel c starts at `samples + c * stride`. */
  abstract render(samples: usize, stride: usize, frames: i32): void;

  /** Writes up to 64 live values for the effect's dialog, and returns their number. */
  readout(_out: usize): i32 {
    return 0;
  }

  /**
   * Called after a new table in `slot`, for kernels that preprocess it. `tune` follows step by step, as for a
   * parameter, so that the change can fade in.
   */
  protected onTableChanged(_slot: i32): void {}

  /** The smoothed value of a parameter: for levels, times and frequencies. */
  protected value(index: i32): f32 {
    return floatAt(this.values, index);
  }

  /** The target value of a parameter: for choices, sizes, and everything that affects the latency. */
  protected setting(index: i32): f32 {
    return floatAt(this.settings, index);
  }

  /**
   * Frames until all parameters have reached their targets. Filter sections and others that have ramps of their own may
   * use the targets at once, and ramp for this long, so that switches fade, too.
   */
  protected get rampFrames(): i32 {
    return this.ramping ? (this.stepsLeft + 1) * stepFrames : 0;
  }

  protected isOn(index: i32): bool {
    return this.setting(index) >= 0.5;
  }

  /** The smoothed state of a switch: 0 is off, 1 is on. */
  protected switchAmount(index: i32): f32 {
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
    if (index < 0 || index >= maxParameters || !isFinite(value) || this.setting(index) == value) return;
    setFloat(this.settings, index, value);
    if (this.started) this.startRamp();
  }

  private startRamp(): void {
    this.stepsLeft = <i32>ceil((this.rate * this.rampSeconds) / <f32>stepFrames);
    this.ramping = true;
  }

  setTable(slot: i32, values: usize, count: i32): void {
    if (slot < 0 || slot >= tableSlots || count < 0) return;
    if (!openInstance(defaultReserve + 16 * count, changetype<usize>(this))) return;
    release(this.table(slot));
    const table = allocateFloats(count);
    copyFloats(table, values, count);
    sanitizeSamples(table, count);
    store<u32>(pointerTo(this.tables, slot), <u32>table);
    store<i32>(pointerTo(this.tableLengths, slot), count);
    this.onTableChanged(slot);
    closeInstance(this);
    if (this.started) this.startRamp();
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
      if (this.ramping && this.stepFramesLeft == 0) this.nextStep();
      const count = this.ramping ? min(frames, this.stepFramesLeft) : frames;
      this.render(samples, stride, count);
      if (this.ramping) this.stepFramesLeft -= count;
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private start(): void {
    this.started = true;
    this.finishRamp();
  }

  /** Sets all values to their targets. */
  private finishRamp(): void {
    memory.copy(this.values, this.settings, maxParameters << 2);
    clearFloats(this.slopes, maxParameters);
    this.ramping = false;
    this.stepFramesLeft = 0;
    this.stepsLeft = 0;
    this.tune(0);
  }

  private nextStep(): void {
    if (this.stepsLeft == 0) return this.finishRamp();
    const progress: f32 = 1 / <f32>this.stepsLeft;
    for (let i = 0; i < maxParameters; i++) this.advanceValue(i, progress);
    this.stepsLeft--;
    this.stepFramesLeft = stepFrames;
    this.tune(stepFrames);
  }

  /**
   * Moves a value on a smooth curve that continues its current slope and ends with a slope of 0 at the target: a
   * corner in the curve of a delay would click.
   */
  private advanceValue(index: i32, progress: f32): void {
    const setting = this.setting(index);
    const distance = setting - this.value(index);
    if (distance == 0) return setFloat(this.slopes, index, 0);
    // Steeper slopes would overshoot.
    const startSlope = min<f32>(3, max<f32>(0, floatAt(this.slopes, index) / (progress * distance)));
    const remaining: f32 = 1 - progress;
    const position = progress * (startSlope * remaining * remaining + progress * (3 - 2 * progress));
    const endSlope = remaining * (startSlope * (1 - 3 * progress) + 6 * progress);
    setFloat(this.values, index, progress < 1 ? setting - (1 - position) * distance : setting);
    setFloat(this.slopes, index, progress * endSlope * distance);
  }
}
