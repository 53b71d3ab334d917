import { clearFloats } from '../kit/floats';
import { PhaseVocoder } from './phase-vocoder';
import { windowLengthFor } from './stft';
import { StreamBuffer } from './stream-buffer';
import { Stretcher } from './stretcher';
import { TimeMap } from './time-map';

/** Stretches music by two phase vocoders. The one for the bass has frames twice as long, which resolve low notes. */
export class SpectralStretcher extends Stretcher {
  private bass: PhaseVocoder;
  private treble: PhaseVocoder;
  /** The window length of the bass frames. */
  private windowLength: i32;
  /** The output time of the next frame's centre, and the input position of the previous one. */
  private outputTime: i64;
  private inputPosition: i64 = 0;
  /** Whether the next position also gets a bass frame, as every second one does. */
  private isBassDue: bool = true;

  constructor(
    input: StreamBuffer,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    rate: f32,
    size: i32,
    private hop: i32,
  ) {
    super(input, firstChannel, channels);
    const windowLength = windowLengthFor(2 * size);
    this.bass = new PhaseVocoder(
      input,
      firstChannel,
      channels,
      map,
      rate,
      2 * size,
      2 * hop,
      windowLength,
      true,
    );
    this.treble = new PhaseVocoder(input, firstChannel, channels, map, rate, size, hop, windowLength, false);
    this.windowLength = windowLength;
    // The first bass frame that overlaps the start.
    this.outputTime = 2 * hop - windowLength / 2;
  }

  get inputNeeded(): f64 {
    return this.map.inputNeededFor(<f64>max<i64>(this.outputTime, this.windowLength / 2)) + this.windowLength;
  }

  get earliestNeeded(): f64 {
    return <f64>(this.inputPosition - 2 * this.windowLength);
  }

  advance(): void {
    do this.processFrame();
    while (this.outputTime <= this.windowLength / 2);
    const end = this.output.end;
    this.output.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      const target = this.output.pointerAt(channel, end);
      if (this.map.isIdentity) {
        this.input.copy(target, this.firstChannel + channel, end, this.hop);
        continue;
      }
      clearFloats(target, this.hop);
      this.bass.read(channel, this.isBassDue ? this.hop : 0, target, this.hop);
      this.treble.read(channel, 0, target, this.hop);
    }
  }

  private processFrame(): void {
    const position = <i64>Math.round(this.map.inputTimeAt(<f64>this.outputTime));
    if (!this.map.isIdentity) {
      if (this.isBassDue) this.bass.processFrame(position, <f64>this.outputTime, null);
      this.treble.processFrame(position, <f64>this.outputTime, this.isBassDue ? this.bass : null);
    }
    this.isBassDue = !this.isBassDue;
    this.inputPosition = position;
    this.outputTime += this.hop;
  }
}
