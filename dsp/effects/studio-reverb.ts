import { clamp } from '../kit/clamp';
import { ReverbEffect } from './reverb-effect';

const roomSize = 0;
const decay = 1;
const early = 2;
const width = 3;
const highCut = 4;
const lowCut = 5;
const damping = 6;
const diffusion = 7;
const dry = 8;
const wet = 9;

/** Kind 80: a room with a size, a decay time and damping. */
export class StudioReverb extends ReverbEffect {
  tune(frames: i32): void {
    const room = this.room;
    // The volume, in m³.
    const volume = Mathf.pow(1500, clamp(this.setting(roomSize) / 100, 0, 1)) * 8;
    room.setSize(volume, 1.3, 0, 0.5, this.setting(decay) / 1000);
    this.setDecay(decay, Mathf.exp(-1.8 * this.factor(damping)));
    room.setLowCut(clamp(this.setting(lowCut), 20, 4000), this.rampFrames);
    room.setHighCut(clamp(this.setting(highCut), 20, 20000), this.rampFrames);
    room.diffusion = this.factor(diffusion);
    room.earlyLevel.target = this.factor(early);
    this.setSend(0, frames);
    this.setWetLevel(this.factor(wet), this.factor(width), frames);
    this.setDryLevel(this.factor(dry), frames);
  }
}
