import { makeTransforms } from '../kit/overlap-add';
import { ResponseSource, SpectralFilter } from '../kit/spectral-filter';
import { CrossfadedEffect, frameSizeFrom } from './crossfaded-effect';

/** A linear effect whose frequency response is a drawn curve. */
export abstract class CurveEffect extends CrossfadedEffect implements ResponseSource {
  private sets: StaticArray<SpectralFilter> = new StaticArray<SpectralFilter>(2);
  private lastVariant: i32 = -1;

  constructor(
    rate: f32,
    channels: i32,
    private sizeIndex: i32,
    private minSize: i32,
    private maxSize: i32,
    flatShare: f32,
  ) {
    super(rate, channels);
    const transforms = makeTransforms(2 * minSize, 2 * maxSize);
    for (let set = 0; set < 2; set++) {
      this.sets[set] = new SpectralFilter(transforms, rate, channels, flatShare);
    }
  }

  /** A number that changes with every parameter that affects how the curve is read. */
  protected abstract variant(): i32;

  abstract writeResponse(re: usize, im: usize, bins: i32, hertzPerBin: f32): void;

  abstract filters(channel: i32): bool;

  tune(_frames: i32): void {
    if (this.variant() == this.lastVariant) return;
    this.lastVariant = this.variant();
    this.invalidate();
  }

  protected onTableChanged(_slot: i32): void {
    this.invalidate();
  }

  protected frameSize(): i32 {
    return frameSizeFrom(this.setting(this.sizeIndex), this.minSize, this.maxSize);
  }

  isSetUp(set: i32): bool {
    return this.sets[set].size == this.frameSize();
  }

  restart(set: i32): void {
    this.sets[set].restart(this.frameSize(), this);
  }

  run(set: i32, samples: usize, stride: usize, frames: i32): void {
    this.sets[set].process(samples, stride, frames, this);
  }

  private invalidate(): void {
    for (let set = 0; set < 2; set++) this.sets[set].invalidate();
  }
}
