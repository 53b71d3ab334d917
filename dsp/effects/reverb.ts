import { clamp } from '../kit/clamp';
import { ReverbEffect } from './reverb-effect';

const decay = 0;
const preDelay = 1;
const attack = 2;
const highCut = 3;
const lowCut = 4;
const diffusion = 5;
const dry = 6;
const wet = 7;
const perception = 8;
const sumInputs = 9;

/**
 * Kind 81: reverberation with a pre-delay and an attack time. `perception` is the hardness of the walls: absorbent
 * ones damp the highs and cause no early reflections, reflective ones keep the room bright and cause distinct ones.
 */
export class Reverb extends ReverbEffect {
  tune(frames: i32): void {
    const room = this.room;
    const hardness = this.factor(perception, 2);
    // A typical volume for this decay time, in m³.
    const volume = Mathf.pow(clamp(this.setting(decay) / 1000, 0.2, 6), 1.5) * 90;
    room.setSize(volume, 1.4, 0, clamp(this.setting(perception) / 200, 0, 1), this.setting(decay) / 1000);
    this.setDecay(decay, 0.3 + 0.3 * hardness);
    room.preDelay.set(clamp(this.setting(preDelay) / 1000, 0, 0.5), clamp(this.setting(attack) / 1000, 0, 1));
    room.setLowCut(clamp(this.setting(lowCut), 10, 2000), this.rampFrames);
    room.setHighCut(clamp(this.setting(highCut), 500, 20000), this.rampFrames);
    room.diffusion = this.factor(diffusion);
    room.earlyLevel.target = hardness / 2;
    this.setSend(this.switchAmount(sumInputs), frames);
    this.setWetLevel(this.factor(wet, 5), 1, frames);
    this.setDryLevel(this.factor(dry, 2), frames);
  }
}
