import type { DspBuffer, DspModule } from './dsp';
import type { ResamplerSettings } from './resampler-settings';

/** The input per call, and the output beyond its expected length, in frames. */
const pieceFrames = 65536;
const outputMarginFrames = 1024;

/** A streaming resampler for one channel. `onOutput` receives the output in an array that is valid until it returns. */
export class StreamResampler {
  private readonly outputCapacity: number;
  /** The input of a call, followed by its output. */
  private readonly buffer: DspBuffer<Float32Array>;
  private readonly out: number;
  private readonly handle: number;

  constructor(
    private readonly dsp: DspModule,
    fromRate: number,
    toRate: number,
    { quality, filter }: ResamplerSettings,
  ) {
    this.outputCapacity = Math.ceil((pieceFrames * toRate) / fromRate) + outputMarginFrames;
    this.buffer = dsp.floats(pieceFrames + this.outputCapacity);
    this.out = this.buffer.ptr + 4 * pieceFrames;
    this.handle = dsp.x.rs_new_q(fromRate, toRate, quality, filter ? 1 : 0);
  }

  process(samples: Float32Array, onOutput: (converted: Float32Array) => void): void {
    for (let start = 0; start < samples.length; start += pieceFrames) {
      const piece = samples.subarray(start, start + pieceFrames);
      this.buffer.view().set(piece);
      const { x } = this.dsp;
      onOutput(
        this.outputView(
          x.rs_process(this.handle, this.buffer.ptr, piece.length, this.out, this.outputCapacity),
        ),
      );
    }
  }

  /** Changes the rate of the input by at most some thousandths. */
  tune(fromRate: number): void {
    this.dsp.x.rs_tune(this.handle, fromRate);
  }

  /** Ends the input. The total output is then round(length * to / from) samples long. */
  flush(onOutput: (converted: Float32Array) => void): void {
    onOutput(this.outputView(this.dsp.x.rs_flush(this.handle, this.out, this.outputCapacity)));
  }

  free(): void {
    this.dsp.x.rs_free(this.handle);
    this.buffer.free();
  }

  private outputView(count: number): Float32Array {
    return this.buffer.view().subarray(pieceFrames, pieceFrames + count);
  }
}
