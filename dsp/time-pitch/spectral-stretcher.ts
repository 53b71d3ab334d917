import { noAttack } from './attack-finder';
import { FrameStretcher } from './frame-stretcher';
import { PhaseSpread } from './phase-spread';
import { Tape } from './tape';
import { TimeMap } from './time-map';

/** Beyond this, the parts of a sound would leave the frame that they are in. */
const mostStretch: f64 = 2;

/** A phase vocoder: overlapping frames are heard at other times than their own, their phases turned to match. */
export class SpectralStretcher extends FrameStretcher {
  private spread: PhaseSpread;
  /** Spectra of the latest frame heard, of the sound a hop before the next frame, and of that. */
  private heard: usize;
  private before: usize;
  private next: usize;
  /** The place in the input that was heard last. */
  private place: i64 = 0;
  private started: bool = false;

  constructor(
    input: Tape,
    firstChannel: i32,
    channels: i32,
    private map: TimeMap,
    size: i32,
    overlap: i32,
  ) {
    super(input, firstChannel, channels, size, overlap);
    this.spread = new PhaseSpread(size / 2 + 1);
    this.heard = this.allocateSpectra();
    this.before = this.allocateSpectra();
    this.next = this.allocateSpectra();
  }

  get needed(): f64 {
    return this.map.neededFor(this.latest) + this.span;
  }

  get kept(): f64 {
    return <f64>(this.place - this.span);
  }

  protected compose(): void {
    const heard = this.heard;
    this.heard = this.next;
    this.next = heard;
    const place = <i64>Math.round(this.map.placeAt(<f64>this.time));
    this.transform(place, this.next);
    // At the original speed, all phases go on as they did.
    if (this.started && place != this.place + this.hop) this.follow(place);
    this.started = true;
    const attack = this.map.takeAttack();
    if (attack != noAttack) this.expect(<i64>attack + this.span / 8);
    this.place = place;
  }

  protected write(channel: i32, re: usize, im: usize): void {
    this.spread.turn(this.re(this.next, channel), this.im(this.next, channel), re, im);
  }

  /** Turns the phases of the next frame so that it goes on from the one heard last. */
  private follow(place: i64): void {
    this.transform(place - this.hop, this.before);
    this.spread.begin();
    for (let c = 0; c < this.channels; c++) {
      this.spread.add(
        this.re(this.next, c),
        this.im(this.next, c),
        this.re(this.heard, c),
        this.im(this.heard, c),
        this.re(this.before, c),
        this.im(this.before, c),
      );
    }
    const passed = Math.max(1, <f64>(place - this.place));
    // Half of the way that phases would spread in theory sounds best.
    this.spread.settle(<f32>(0.5 + 0.5 * Math.min(mostStretch, <f64>this.hop / passed)));
  }

  /** An attack is in sight: its partials come as they were. */
  private expect(place: i64): void {
    this.transform(place, this.before);
    this.spread.beginAttack();
    for (let c = 0; c < this.channels; c++) {
      this.spread.expect(
        this.re(this.next, c),
        this.im(this.next, c),
        this.re(this.before, c),
        this.im(this.before, c),
      );
    }
    this.spread.release();
  }
}
