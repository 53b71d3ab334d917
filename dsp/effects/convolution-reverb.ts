import { Convolver, convolverLatency } from '../convolution/convolver';
import { stepFrames } from '../convolution/partition-size';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { History } from '../kit/history';
import { allocateFloats, closeInstance, openInstance } from '../kit/memory';
import { within } from '../kit/range';
import { Sections } from '../kit/sections';
import { StereoMatrix } from '../kit/stereo-matrix';
import { pieceBytes } from '../reverb/line-bank';
import { Onset } from '../reverb/onset';
import { RearRoom } from '../reverb/rear-room';
import { Effect } from './effect';

const mix = 1;
const preDelay = 5;
const width = 6;
const gain = 7;
const centerSend = 8;
const centerWet = 9;
const balance = 10;
const lfeSend = 12;
const surroundWidth = 13;
const frontBack = 14;

const longestImpulse: f32 = 8;
const longestPreDelay: f32 = 0.5;

/** What an LFE speaker plays, in Hz. */
const highestLfe: f64 = 120;

const center: usize = 2;
const lfe: usize = 3;
const rear: usize = 4;
const surroundChannels: i32 = 6;

/** What one speaker gets of a sound that two share, and each of two of a sound in the middle. */
const halfPower: f32 = Mathf.SQRT1_2;

const half = f32x4.splat(0.5);

/**
 * Kind 83: puts the sound into the room that an impulse was taken in.
 *
 * In 5.1, left and right go into the room whole, centre and LFE by their sends, and the room answers from all
 * six speakers: the rear ones hear it later and more diffuse, the LFE its lowest part.
 *
 * On two channels, the centre is what left and right share: `centerSend` is how much of that goes into the
 * room, and `centerWet` how loud the middle of the room's answer is, with 50 % as it is. The balance between
 * front and back blends in what the rear speakers would hear.
 */
export class ConvolutionReverb extends Effect {
  private convolver: Convolver;
  private onset: Onset;
  private rearRoom: RearRoom;
  private surround: bool;
  private delays: StaticArray<History>;
  private dry: StaticArray<Gain>;
  /** What the LFE gets. */
  private lowest: Sections = new Sections(1);
  private centerIn: Gain = new Gain();
  private lfeIn: Gain = new Gain();
  private centerOut: Gain = new Gain();
  private lfeOut: Gain = new Gain();
  private send: StereoMatrix = new StereoMatrix();
  private front: StereoMatrix = new StereoMatrix();
  private back: StereoMatrix = new StereoMatrix();
  /** Both inputs of the room, a step long, that fill up while the answer to the last step is heard. */
  private filling: usize = allocateFloats(2 * stepFrames);
  private filled: i32 = 0;
  /** A row for each speaker. */
  private heard: usize = allocateFloats(surroundChannels * stepFrames);
  private spare: usize = allocateFloats(stepFrames);

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.convolver = new Convolver(<i32>(longestImpulse * min<f32>(rate, 192000)));
    this.onset = new Onset(rate, longestPreDelay, 0);
    this.rearRoom = new RearRoom(rate);
    this.surround = channels >= surroundChannels;
    this.delays = new StaticArray<History>(channels);
    this.dry = new StaticArray<Gain>(channels);
    for (let channel = 0; channel < channels; channel++) {
      this.delays[channel] = new History(convolverLatency, stepFrames);
      this.dry[channel] = new Gain();
    }
    new FilterDesign(rate).lowpass(this.lowest.at(0), highestLfe, Math.SQRT1_2, 0);
  }

  latency(): i32 {
    return convolverLatency;
  }

  clear(): void {
    this.convolver.clear();
    this.onset.clear();
    this.rearRoom.clear();
    this.lowest.clear();
    for (let channel = 0; channel < this.channels; channel++) this.delays[channel].clear();
    this.filled = 0;
    memory.fill(this.heard, 0, pointerTo(0, surroundChannels * stepFrames));
  }

  /** An impulse is long: it goes straight where it is convolved. */
  setTable(slot: i32, values: usize, count: i32): void {
    if (slot != 0 || count < 0) return;
    if (!openInstance(16 * count + (4 << 20), changetype<usize>(this))) return;
    this.convolver.load(values, count);
    closeInstance(this);
  }

  tune(frames: i32): void {
    this.onset.set(within(this.setting(preDelay) / 1000, 0, longestPreDelay), 0);
    const level = decibelsToGain(within(this.value(gain), -24, 18));
    const wet = this.part(mix, 1) * level;
    for (let channel = 0; channel < this.channels; channel++) {
      this.dry[channel].slideTo(level - wet, frames);
    }
    const side = within(this.value(balance) / 100, -1, 1);
    const left = wet * min<f32>(1, 1 - side);
    const right = wet * min<f32>(1, 1 + side);
    const behind = within(this.value(frontBack) / 100, -1, 1);
    if (this.surround) {
      const front = min<f32>(1, 1 - behind);
      const back = min<f32>(1, 1 + behind);
      slideWidth(this.front, left * front, right * front, 1, this.part(width, 3), frames);
      slideWidth(this.back, left * back, right * back, 1, this.part(surroundWidth, 3), frames);
      this.centerIn.slideTo(this.part(centerSend, 1) * halfPower, frames);
      this.lfeIn.slideTo(this.part(lfeSend, 1) * halfPower, frames);
      this.centerOut.slideTo(wet * front * this.part(centerWet, 1), frames);
      this.lfeOut.slideTo(wet * halfPower, frames);
    } else {
      const back = max<f32>(0, behind);
      const front: f32 = 1 - back / 2;
      const middle = this.part(centerWet, 1) * 2;
      slideWidth(this.send, 1, 1, this.part(centerSend, 1), 1, frames);
      slideWidth(this.front, left * front, right * front, middle, this.part(width, 3), frames);
      slideWidth(this.back, left * back, right * back, middle, this.part(width, 3), frames);
    }
  }

  render(samples: usize, stride: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, stepFrames - this.filled);
      this.takeIn(samples, stride, count);
      for (let channel = 0; channel < this.channels; channel++)
        this.delay(channel, samples + <usize>channel * stride, count);
      this.answer(samples, stride, count);
      this.filled += count;
      if (this.filled == stepFrames) this.respond();
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  /** A percentage as a factor. */
  private part(index: i32, most: f32): f32 {
    return within(this.value(index) / 100, 0, most);
  }

  /** Puts all channels into the room's two inputs. */
  private takeIn(samples: usize, stride: usize, count: i32): void {
    const left = pointerTo(this.filling, this.filled);
    const right = pointerTo(left, stepFrames);
    copyFloats(left, samples, count);
    copyFloats(right, this.channels > 1 ? samples + stride : samples, count);
    if (!this.surround) return this.send.apply(left, right, count);
    this.addTo(left, right, samples + center * stride, this.centerIn, count);
    this.addTo(left, right, samples + lfe * stride, this.lfeIn, count);
    addFloats(left, samples + rear * stride, count);
    addFloats(right, samples + (rear + 1) * stride, count);
  }

  private addTo(left: usize, right: usize, samples: usize, gain: Gain, count: i32): void {
    copyFloats(this.spare, samples, count);
    gain.apply(this.spare, count);
    addFloats(left, this.spare, count);
    addFloats(right, this.spare, count);
  }

  /** Leaves the dry sound of a channel, as late as the room answers. */
  private delay(channel: i32, samples: usize, count: i32): void {
    const latest = this.delays[channel].advance(count);
    copyFloats(latest, samples, count);
    copyFloats(samples, latest - pointerTo(0, convolverLatency), count);
    this.dry[channel].apply(samples, count);
  }

  /** Adds what the room answers. */
  private answer(samples: usize, stride: usize, count: i32): void {
    const heard = pointerTo(this.heard, this.filled);
    const row = pointerTo(0, stepFrames);
    this.front.apply(heard, heard + row, count);
    this.back.apply(heard + rear * row, heard + (rear + 1) * row, count);
    if (this.surround) {
      this.centerOut.apply(heard + center * row, count);
      this.lfeOut.apply(heard + lfe * row, count);
      for (let i: usize = 0; i < <usize>surroundChannels; i++)
        addFloats(samples + i * stride, heard + i * row, count);
      return;
    }
    for (let i: usize = 0; i < <usize>min(2, this.channels); i++) {
      addFloats(samples + i * stride, heard + i * row, count);
      addFloats(samples + i * stride, heard + (rear + i) * row, count);
    }
  }

  private respond(): void {
    const row = pointerTo(0, stepFrames);
    const left = this.heard;
    const right = left + row;
    this.filled = 0;
    copyFloats(left, this.filling, 2 * stepFrames);
    for (let i: usize = 0; i < row; i += pieceBytes) this.onset.process(left + i, right + i);
    this.convolver.process(left, right);
    const behind = left + rear * row;
    copyFloats(behind, left, 2 * stepFrames);
    this.rearRoom.process(behind, behind + row, stepFrames);
    if (!this.surround) return;
    const middle = left + center * row;
    for (let i: usize = 0; i < row; i += 16) {
      v128.store(middle + i, f32x4.mul(half, f32x4.add(v128.load(left + i), v128.load(right + i))));
    }
    copyFloats(middle + row, middle, stepFrames);
    this.lowest.process(middle + row, middle + row, stepFrames);
  }
}

/**
 * Lets a matrix scale what two channels share by `middle` and what they don't by `sides`, and then each by
 * its level.
 */
function slideWidth(matrix: StereoMatrix, left: f32, right: f32, middle: f32, sides: f32, frames: i32): void {
  const own = (middle + sides) / 2;
  const other = (middle - sides) / 2;
  matrix.slideTo(left * own, left * other, right * other, right * own, frames);
}
