import { clearFloats } from '../kit/floats';
import { spanOf } from './frames';
import { Stretcher } from './stretcher';
import { Tape } from './tape';
import { TimeMap } from './time-map';
import { Vocoder } from './vocoder';

/** Stretches music. Low notes lie close together and need frames twice as long to stay apart as all above them. */
export class SpectralStretcher extends Stretcher {
  private bass: Vocoder;
  private treble: Vocoder;
  /** Samples in the longest frames. */
  private span: i32;
  /** When the middle of the next frame is heard, and the place in the input that was heard last. */
  private time: i64;
  private place: i64 = 0;
  /** Every other frame has one of the bass around the same place. */
  private hasBass: bool = true;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    rate: f32,
    size: i32,
    private hop: i32,
  ) {
    super(input, firstChannel, channels);
    const span = spanOf(2 * size);
    this.bass = new Vocoder(input, firstChannel, channels, map, rate, 2 * size, 2 * hop, span, true);
    this.treble = new Vocoder(input, firstChannel, channels, map, rate, size, hop, span, false);
    this.span = span;
    // The first frame of the bass that reaches beyond the start of the line.
    this.time = 2 * hop - span / 2;
  }

  get needed(): f64 {
    return this.map.neededFor(<f64>max<i64>(this.time, this.span / 2)) + this.span;
  }

  get kept(): f64 {
    return <f64>(this.place - 2 * this.span);
  }

  advance(): void {
    do this.compose();
    while (this.time <= this.span / 2);
    const end = this.line.end;
    this.line.extend(this.hop);
    for (let channel = 0; channel < this.channels; channel++) {
      const target = this.line.at(channel, end);
      if (this.map.isPlain) {
        this.input.copy(target, this.firstChannel + channel, end, this.hop);
        continue;
      }
      clearFloats(target, this.hop);
      this.bass.read(channel, this.hasBass ? this.hop : 0, target, this.hop);
      this.treble.read(channel, 0, target, this.hop);
    }
  }

  private compose(): void {
    const place = <i64>Math.round(this.map.placeAt(<f64>this.time));
    if (!this.map.isPlain) {
      if (this.hasBass) this.bass.take(place, <f64>this.time, null);
      this.treble.take(place, <f64>this.time, this.hasBass ? this.bass : null);
    }
    this.hasBass = !this.hasBass;
    this.place = place;
    this.time += this.hop;
  }
}
