import { within } from '../kit/range';
import { RoomEffect } from './room-effect';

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
 * Kind 81: reverberation that begins after a pre-delay and builds up over its attack. `perception` is how
 * much of the walls is heard: absorbent ones take the highs soon and send back no echo of their own,
 * reflective ones keep the room bright and answer with distinct reflections.
 */
export class Reverb extends RoomEffect {
  tune(frames: i32): void {
    const room = this.room;
    const hardness = this.part(perception, 2);
    // A room whose reverberation takes so long is about this large, in m³.
    const volume = Mathf.pow(within(this.setting(decay) / 1000, 0.2, 6), 1.5) * 90;
    room.setSize(volume, 1.4, 0, within(this.setting(perception) / 200, 0, 1), this.setting(decay) / 1000);
    this.ring(decay, 0.3 + 0.3 * hardness);
    room.onset.set(within(this.setting(preDelay) / 1000, 0, 0.5), within(this.setting(attack) / 1000, 0, 1));
    room.cutBelow(within(this.setting(lowCut), 10, 2000), this.slideFrames);
    room.cutAbove(within(this.setting(highCut), 500, 20000), this.slideFrames);
    room.diffusion = this.part(diffusion);
    room.earlyLevel.target = hardness / 2;
    this.send(this.toggle(sumInputs), frames);
    this.hear(this.part(wet, 5), 1, frames);
    this.keep(this.part(dry, 2), frames);
  }
}
