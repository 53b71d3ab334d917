import { clamp } from '../kit/clamp';
import { RoomEffect } from './room-effect';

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
export class StudioReverb extends RoomEffect {
  tune(frames: i32): void {
    const room = this.room;
    // The volume, in m³.
    const volume = Mathf.pow(1500, clamp(this.setting(roomSize) / 100, 0, 1)) * 8;
    room.setSize(volume, 1.3, 0, 0.5, this.setting(decay) / 1000);
    this.ring(decay, Mathf.exp(-1.8 * this.part(damping)));
    room.setLowCut(clamp(this.setting(lowCut), 20, 4000), this.slideFrames);
    room.setHighCut(clamp(this.setting(highCut), 20, 20000), this.slideFrames);
    room.diffusion = this.part(diffusion);
    room.earlyLevel.target = this.part(early);
    this.send(0, frames);
    this.hear(this.part(wet), this.part(width), frames);
    this.keep(this.part(dry), frames);
  }
}
