import { floatAt } from '../kit/floats';
import { AttackFinder } from './attack-finder';
import { Course } from './course';
import { ratioFrom, TimePitchEngine } from './engine';
import { FormantKeeper } from './formant-keeper';
import { spanOf } from './frames';
import { SpectralStretcher } from './spectral-stretcher';
import { SpeedReader } from './speed-reader';
import { Stretcher } from './stretcher';
import { Tape } from './tape';
import { TimeMap } from './time-map';
import { WaveformStretcher } from './waveform-stretcher';

/** Samples in a frame at 44.1 and 48 kHz. */
const musicSize = 4096;
const formantSize = 2048;

/** Frames over each sample, by precision. */
const musicOverlaps: StaticArray<i32> = [4, 5, 8];

/** How many seconds a piece of speech may be out of time, by precision. */
const speechSlack: StaticArray<f32> = [0.006, 0.007, 0.008];

/** Settings of a stretch as callers give them. */
export class StretchSettings {
  constructor(
    public channels: i32,
    public rate: f32,
    /** From 0 to 2. */
    public precision: i32,
    /** New duration over old. */
    public stretch: f64,
    /** Whether pieces of the waveform are strung together, as is best for speech. */
    public isSpeech: bool,
    /** Whether the channels are stretched alike. */
    public linked: bool,
    public keepsFormants: bool,
  ) {}
}

/**
 * Changes duration and pitch, each by itself. To move the pitch, the sound is stretched by so much more, and then read
 * at another speed.
 */
export class StretchEngine extends TimePitchEngine {
  /** By how much the lines are longer than the input; its clock shows the place on them. */
  private course: Course;
  private highest: f64;
  private isStretchOnly: bool;
  private keeper: FormantKeeper | null = null;
  /** One for all channels, or one for each. */
  private stretchers: StaticArray<Stretcher> = new StaticArray<Stretcher>(0);

  constructor(
    private settings: StretchSettings,
    pitch: f64,
  ) {
    super(settings.channels, new SpeedReader(16 + 8 * settings.precision));
    this.course = new Course(pitch * settings.stretch);
    this.isStretchOnly = pitch == 1;
    this.highest = pitch;
  }

  follow(points: usize, count: i32): void {
    const stretch = this.settings.stretch;
    this.isStretchOnly = false;
    this.highest = ratioFrom(floatAt(points, 1));
    this.course = new Course(this.highest * stretch, count);
    for (let point = 0; point < count; point++) {
      const pitch = ratioFrom(floatAt(points, 2 * point + 1));
      this.course.add(floatAt(points, 2 * point), pitch * stretch);
      this.highest = Math.max(this.highest, pitch);
    }
  }

  protected prepare(): void {
    if (this.stretchers.length == 0) this.makeStretchers();
    let known = this.finished ? Infinity : <f64>this.input.end;
    let source = this.input;
    const keeper = this.keeper;
    if (keeper) {
      keeper.run(known, this.finished ? <f64>this.input.end : Infinity);
      this.input.forget(<i64>keeper.kept);
      source = keeper.line;
      if (!this.finished) known = <f64>source.end;
    }
    const end = this.finished ? this.placeAt(this.total) + this.reach : Infinity;
    let kept = Infinity;
    for (let i = 0; i < this.stretchers.length; i++) {
      this.stretchers[i].run(known, end);
      kept = Math.min(kept, this.stretchers[i].kept);
    }
    source.forget(<i64>kept);
  }

  private makeStretchers(): void {
    const channels = this.settings.channels;
    const rate = this.settings.rate;
    let source = this.input;
    if (this.settings.keepsFormants && !this.isStretchOnly) {
      const size = frameSizeFor(rate, formantSize);
      const keeper = new FormantKeeper(source, channels, size, rate, this.course, this.settings.stretch);
      this.keeper = keeper;
      source = keeper.line;
    }
    const together = this.settings.linked ? channels : 1;
    this.stretchers = new StaticArray<Stretcher>(channels / together);
    for (let i = 0; i < this.stretchers.length; i++) {
      this.stretchers[i] = this.makeStretcher(source, i * together, together);
    }
  }

  private makeStretcher(source: Tape, first: i32, channels: i32): Stretcher {
    const rate = this.settings.rate;
    const precision = this.settings.precision;
    const finder = new AttackFinder(source, first, channels, rate);
    if (this.settings.isSpeech) {
      const slack = speechSlack[precision];
      const reach = <f64>rate * (slack + 0.004);
      const map = new TimeMap(this.course, finder, reach, reach, 8 * reach);
      return new WaveformStretcher(source, first, channels, map, rate, slack);
    }
    const size = frameSizeFor(rate, musicSize);
    const hop = spanOf(size) / musicOverlaps[precision];
    // A frame of the bass should be in time with each attack. Frames before an attack hold none of it.
    const map = new TimeMap(this.course, finder, 0.5 * hop, Math.min(2 * hop, 0.2 * size), 2 * size);
    return new SpectralStretcher(source, first, channels, map, rate, size, hop);
  }

  protected get total(): i64 {
    return <i64>Math.round(<f64>this.input.end * this.settings.stretch);
  }

  protected framesWithin(reach: f64): f64 {
    let end = Infinity;
    for (let i = 0; i < this.stretchers.length; i++) end = Math.min(end, <f64>this.stretchers[i].line.end);
    return this.course.timeAt(end - reach) * this.settings.stretch;
  }

  protected placeAt(frame: i64): f64 {
    return this.isStretchOnly ? <f64>frame : this.course.clockAt(<f64>frame / this.settings.stretch);
  }

  protected get fastest(): f64 {
    return this.highest;
  }

  protected get lines(): i32 {
    return this.stretchers.length;
  }

  protected line(index: i32): Tape {
    return this.stretchers[index].line;
  }

  protected forget(place: f64): void {
    for (let i = 0; i < this.stretchers.length; i++) this.stretchers[i].line.forget(<i64>place);
  }
}

/** A frame that lasts as long as one of `size` samples does at 48 kHz, for 6 kHz and more. */
function frameSizeFor(rate: f32, size: i32): i32 {
  const octaves = <i32>Math.round(Math.log2(rate / 48000));
  return octaves < 0 ? size >> min(3, -octaves) : size << octaves;
}
