import { ConvolutionRoom, center, front, lfe, rear } from '../convolution/convolution-room';
import { convolverLatency } from '../convolution/convolver';
import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { allocateFloats, closeInstance, openInstance } from '../kit/memory';
import { StereoMatrix } from '../kit/stereo-matrix';
import { DryWetEffect, maxWetFrames } from './dry-wet-effect';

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

/** The channels of a 5.1 mix have the same order as the rows of an impulse response. */
const surroundChannels: i32 = 6;

/** The maximum memory for the padding of the last partitions, in bytes. */
const paddingBytes: u32 = 4 << 20;

/**
 * The gain of the reverberation for each of the six speakers. If all of it comes from two speakers, it is as loud as
 * with two channels.
 */
const speakerShare: f32 = 0.39;

/** The gain for sound that two speakers share equally. */
const halfPower: f32 = Mathf.SQRT1_2;

/**
 * Kind 83: convolves the sound with the impulse response of a room.
 *
 * In 5.1, left and right are sent to the room at full level, centre and LFE by their sends, and all six speakers play
 * the reverberation: the rear ones later and more diffuse, the LFE its lowest part.
 *
 * With two channels, the centre is the mid signal: `centerSend` is the part of it that is sent to the room, and
 * `centerWet` the level of the mid signal of the reverberation, unchanged at 50 %. Half of the mid signal always
 * stays, or mono sound would get none. The balance between front and back adds what the rear speakers would play.
 */
export class ConvolutionReverb extends DryWetEffect {
  private room: ConvolutionRoom;
  private surround: bool;
  /** The sends and returns of the centre and the LFE. */
  private centerIn: Gain = new Gain();
  private lfeIn: Gain = new Gain();
  private centerOut: Gain = new Gain();
  private lfeOut: Gain = new Gain();
  private send: StereoMatrix = new StereoMatrix();
  private front: StereoMatrix = new StereoMatrix();
  private back: StereoMatrix = new StereoMatrix();
  private copy: usize = allocateFloats(maxWetFrames);

  constructor(rate: f32, channels: i32) {
    super(rate, channels, convolverLatency);
    this.room = new ConvolutionRoom(rate);
    this.surround = channels >= surroundChannels;
  }

  clear(): void {
    super.clear();
    this.room.clear();
  }

  /** An impulse response is long, and is passed to the convolver without a copy. */
  setTable(slot: i32, values: usize, count: i32): void {
    if (slot != 0 || count < 0) return;
    if (!openInstance(16 * count + paddingBytes, changetype<usize>(this))) return;
    this.room.load(values, count);
    closeInstance(this);
  }

  tune(frames: i32): void {
    this.room.delay = this.setting(preDelay) / 1000;
    this.setMix(this.factor(mix, 1), decibelsToGain(clamp(this.value(gain), -24, 18)), frames);
    const side = clamp(this.value(balance) / 100, -1, 1);
    const left = min<f32>(1, 1 - side);
    const right = min<f32>(1, 1 + side);
    const rearBalance = clamp(this.value(frontBack) / 100, -1, 1);
    if (this.surround) this.tuneSurround(left, right, rearBalance, frames);
    else this.tuneStereo(left, right, max<f32>(0, rearBalance), frames);
  }

  private tuneSurround(left: f32, right: f32, rearBalance: f32, frames: i32): void {
    const front = speakerShare * min<f32>(1, 1 - rearBalance);
    const back = speakerShare * min<f32>(1, 1 + rearBalance);
    this.centerIn.rampTo(this.factor(centerSend, 1) * halfPower, frames);
    this.lfeIn.rampTo(this.factor(lfeSend, 1) * halfPower, frames);
    rampToWidth(this.front, left * front, right * front, 1, this.factor(width, 3), frames);
    rampToWidth(this.back, left * back, right * back, 1, this.factor(surroundWidth, 3), frames);
    this.centerOut.rampTo(front * this.factor(centerWet, 1), frames);
    this.lfeOut.rampTo(speakerShare * halfPower, frames);
  }

  private tuneStereo(left: f32, right: f32, rearBalance: f32, frames: i32): void {
    const front: f32 = 1 - rearBalance / 2;
    const middle: f32 = 0.5 + this.factor(centerWet, 1);
    const sides = this.factor(width, 3);
    this.send.rampToWidth(this.factor(centerSend, 1), 1, frames);
    rampToWidth(this.front, left * front, right * front, middle, sides, frames);
    rampToWidth(this.back, left * rearBalance, right * rearBalance, middle, sides, frames);
  }

  protected renderWet(samples: usize, stride: usize, frames: i32): void {
    while (frames > 0) {
      const count = min(frames, this.room.ready);
      if (this.surround) this.fillSurround(samples, stride, count);
      else this.fillStereo(samples, stride, count);
      this.room.advance(count);
      samples = pointerTo(samples, count);
      frames -= count;
    }
  }

  private fillStereo(samples: usize, stride: usize, count: i32): void {
    const room = this.room;
    const other = this.channels > 1 ? samples + stride : samples;
    copyFloats(room.input(0), samples, count);
    copyFloats(room.input(1), other, count);
    this.send.apply(room.input(0), room.input(1), count);
    this.front.apply(room.output(front), room.output(front + 1), count);
    this.back.apply(room.output(rear), room.output(rear + 1), count);
    for (let side = min(2, this.channels) - 1; side >= 0; side--) {
      const output = side ? other : samples;
      copyFloats(output, room.output(front + side), count);
      addFloats(output, room.output(rear + side), count);
    }
  }

  private fillSurround(samples: usize, stride: usize, count: i32): void {
    const room = this.room;
    for (let side = 0; side < 2; side++) {
      copyFloats(room.input(side), samples + <usize>(front + side) * stride, count);
      addFloats(room.input(side), samples + <usize>(rear + side) * stride, count);
    }
    this.sendToBoth(samples + <usize>center * stride, this.centerIn, count);
    this.sendToBoth(samples + <usize>lfe * stride, this.lfeIn, count);
    this.front.apply(room.output(front), room.output(front + 1), count);
    this.centerOut.apply(room.output(center), count);
    this.lfeOut.apply(room.output(lfe), count);
    this.back.apply(room.output(rear), room.output(rear + 1), count);
    for (let channel = 0; channel < surroundChannels; channel++) {
      copyFloats(samples + <usize>channel * stride, room.output(channel), count);
    }
  }

  private sendToBoth(samples: usize, level: Gain, count: i32): void {
    copyFloats(this.copy, samples, count);
    level.apply(this.copy, count);
    addFloats(this.room.input(0), this.copy, count);
    addFloats(this.room.input(1), this.copy, count);
  }

  /** Converts a percentage to a factor. */
  private factor(index: i32, maxFactor: f32): f32 {
    return clamp(this.value(index) / 100, 0, maxFactor);
  }
}

/**
 * Makes a matrix scale the mid signal by `middle` and the side signal by `sides`, and then each channel by its level.
 */
function rampToWidth(
  matrix: StereoMatrix,
  left: f32,
  right: f32,
  middle: f32,
  sides: f32,
  frames: i32,
): void {
  const sameGain = (middle + sides) / 2;
  const crossGain = (middle - sides) / 2;
  matrix.rampTo(left * sameGain, left * crossGain, right * crossGain, right * sameGain, frames);
}
