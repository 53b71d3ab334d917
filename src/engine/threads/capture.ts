import type { CaptureReport } from './capture-messages';

const blockFrames = 2048;

/** The maximum buffer of browsers for a disconnected input, in seconds. */
const maxBufferSeconds = 0.1;

/**
 * Collects the input in blocks while recording, and always meters it. A recording has no gaps, even if the input is
 * silent for a while or changes its channels.
 */
export class Capture {
  readonly #rate: number;
  readonly #post: (report: CaptureReport, transfer?: Transferable[]) => void;
  #recording = false;
  /** Whether `begin` was sent for this recording. */
  #begun = false;
  /** Whether the latest request was to record. It takes effect after `#framesUntilSwitch` frames. */
  #shouldRecord = false;
  #framesUntilSwitch = 0;
  /** Whether any input has arrived. Browsers buffer a disconnected input only after that. */
  #hasArrived = false;
  /** The delay of the input in frames: the browser has buffered it for so long while it was disconnected. */
  #delay = 0;
  #block: Float32Array<ArrayBuffer>[] = [];
  #filled = 0;
  #leftPeak = 0;
  #rightPeak = 0;
  #meteredFrames = 0;

  constructor(rate: number, post: (report: CaptureReport, transfer?: Transferable[]) => void) {
    this.#rate = rate;
    this.#post = post;
  }

  /** Starts or ends a recording with what the device captures now, which arrives after the delay of the input. */
  record(on: boolean): void {
    if (on === this.#shouldRecord) return;
    this.#applyRequest();
    this.#shouldRecord = on;
    this.#framesUntilSwitch = this.#delay;
    if (this.#framesUntilSwitch === 0) this.#applyRequest();
  }

  /** Ends a recording immediately. Later input is dropped. */
  close(): void {
    this.#shouldRecord = false;
    this.#applyRequest();
  }

  /** Processes a block of input. It has no channels while the input is disconnected or delivers nothing. */
  process(channels: readonly Float32Array[], frames: number, time = 0): void {
    if (!this.#hasArrived && channels.length > 0) {
      this.#hasArrived = true;
      this.#post({ type: 'arrival' });
    }
    if (this.#recording) {
      if (!this.#begun) this.#post({ type: 'begin', time: time - this.#delay / this.#rate });
      this.#begun = true;
      this.#collect(channels, frames);
    } else if (this.#hasArrived && channels.length === 0) {
      this.#delay = Math.min(this.#delay + frames, Math.round(this.#rate * maxBufferSeconds));
    }
    this.#meter(channels, frames);
    this.#framesUntilSwitch -= frames;
    if (this.#framesUntilSwitch <= 0) this.#applyRequest();
  }

  #applyRequest(): void {
    if (this.#recording === this.#shouldRecord) return;
    this.#recording = this.#shouldRecord;
    this.#begun = false;
    if (this.#recording) return;
    this.#send();
    this.#post({ type: 'end' });
  }

  #collect(channels: readonly Float32Array[], frames: number): void {
    const count = channels.length || this.#block.length || 1;
    if (count !== this.#block.length) {
      this.#send();
      this.#block = makeBlock(count);
    }
    for (let done = 0; done < frames; ) {
      const run = Math.min(frames - done, blockFrames - this.#filled);
      for (let c = 0; c < channels.length; c++) {
        for (let i = 0; i < run; i++) this.#block[c][this.#filled + i] = channels[c][done + i];
      }
      this.#filled += run;
      done += run;
      if (this.#filled === blockFrames) this.#send();
    }
  }

  #send(): void {
    if (this.#filled === 0) return;
    const channels = this.#block.map((samples) => samples.slice(0, this.#filled));
    this.#post(
      { type: 'data', channels },
      channels.map((samples) => samples.buffer),
    );
    for (const samples of this.#block) samples.fill(0);
    this.#filled = 0;
  }

  #meter([left, right = left]: readonly Float32Array[], frames: number): void {
    for (let i = 0; left && i < frames; i++) {
      this.#leftPeak = Math.max(this.#leftPeak, Math.abs(left[i]));
      this.#rightPeak = Math.max(this.#rightPeak, Math.abs(right[i]));
    }
    this.#meteredFrames += frames;
    if (this.#meteredFrames < this.#rate / 30) return;
    this.#post({ type: 'meter', peak: [this.#leftPeak, this.#rightPeak] });
    this.#leftPeak = 0;
    this.#rightPeak = 0;
    this.#meteredFrames = 0;
  }
}

function makeBlock(channels: number): Float32Array<ArrayBuffer>[] {
  return Array.from({ length: channels }, () => new Float32Array(blockFrames));
}
