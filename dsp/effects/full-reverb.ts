import { clamp } from '../kit/clamp';
import { ReverbEffect } from './reverb-effect';

const decay = 0;
const preDelay = 1;
const diffusion = 2;
const perception = 3;
const roomSize = 4;
const dimension = 5;
const highPass = 6;
const lowShelfFrequency = 7;
const lowShelfGain = 8;
const midFrequency = 9;
const midGain = 10;
const midQ = 11;
const highShelfFrequency = 12;
const highShelfGain = 13;
const dry = 14;
const reverberation = 15;
const early = 16;
const location = 17;
const includeDirect = 18;
const sumInputs = 19;

/**
 * Kind 82: a room with a volume and proportions, and a sound source between its left and its right wall. `perception`
 * is the hardness of the walls, from absorbent to reflective. With `includeDirect`, the dry sound is panned to the
 * same position.
 */
export class FullReverb extends ReverbEffect {
  tune(frames: i32): void {
    const room = this.room;
    const rampFrames = this.rampFrames;
    const position = clamp(this.value(location) / 100, -1, 1);
    room.setSize(
      clamp(this.setting(roomSize), 5, 50000),
      clamp(this.setting(dimension), 0.1, 10),
      clamp(this.setting(location) / 100, -1, 1),
      clamp(this.setting(perception) / 100, 0, 1),
      this.setting(decay) / 1000,
    );
    this.setDecay(decay, 0.4 + 0.5 * this.factor(perception));
    room.preDelay.set(clamp(this.setting(preDelay) / 1000, 0, 0.5), 0);
    room.diffusion = this.factor(diffusion);
    room.setLowCut(clamp(this.setting(highPass), 10, 20000), rampFrames);
    room.design.lowShelf(
      room.equalizer.at(0),
      clamp(this.setting(lowShelfFrequency), 20, 1000),
      Math.SQRT1_2,
      this.bandGain(lowShelfGain),
      rampFrames,
    );
    room.design.bell(
      room.equalizer.at(1),
      clamp(this.setting(midFrequency), 100, 10000),
      clamp(this.setting(midQ), 0.2, 10),
      this.bandGain(midGain),
      rampFrames,
    );
    room.design.highShelf(
      room.equalizer.at(2),
      clamp(this.setting(highShelfFrequency), 1000, 20000),
      Math.SQRT1_2,
      this.bandGain(highShelfGain),
      rampFrames,
    );
    room.lateLevel.target = this.factor(reverberation, 5);
    room.earlyLevel.target = this.factor(early, 2);
    this.setSend(this.switchAmount(sumInputs), frames);
    this.setWetLevel(1, 1, frames);
    this.panDry(this.factor(dry, 2), position * this.switchAmount(includeDirect), frames);
  }

  private bandGain(index: i32): f32 {
    return clamp(this.setting(index), -15, 15);
  }

  /** Pans both channels towards one side, which also gets the sound of the other. */
  private panDry(level: f32, position: f32, frames: i32): void {
    const amount = abs(position);
    const oppositeGain = level * Mathf.cos(amount * 1.4);
    // At full amount, both gains are -3 dB. With 0 dB, sound that both channels share would get 3 dB louder.
    const crossGain = level * amount * Mathf.SQRT1_2;
    const ownGain = level * (1 - amount * (1 - Mathf.SQRT1_2));
    if (position > 0) this.reverb.dry.rampTo(oppositeGain, 0, crossGain, ownGain, frames);
    else this.reverb.dry.rampTo(ownGain, crossGain, 0, oppositeGain, frames);
  }
}
