import { clamp } from '../kit/clamp';
import { LiveRoom } from '../reverb/live-room';
import { Room } from '../reverb/room';
import { StereoEffect } from './stereo-effect';

/** The base of algorithmic reverbs: sends the sound to a room and mixes in its reverberation. */
export abstract class ReverbEffect extends StereoEffect {
  protected reverb: LiveRoom;

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.reverb = new LiveRoom(rate);
  }

  clear(): void {
    this.reverb.clear();
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.reverb.process(left, right, frames);
  }

  protected get room(): Room {
    return this.reverb.room;
  }

  /** Converts a percentage to a factor. */
  protected factor(index: i32, maxFactor: f32 = 1): f32 {
    return clamp(this.value(index) / 100, 0, maxFactor);
  }

  /**
   * Sets the decay time in ms, and that of the highs as a share of it. Lows decay more slowly, as in most rooms.
   */
  protected setDecay(index: i32, highs: f32): void {
    const seconds = clamp(this.value(index) / 1000, 0.05, 30);
    this.room.late.setDecay(seconds * 1.1, seconds, seconds * highs);
  }

  /** Sets the stereo width of the send: `sum` goes from 0, unchanged, to 1, mono. */
  protected setSend(sum: f32, frames: i32): void {
    this.reverb.send.rampToWidth(1, 1 - sum, frames);
  }

  protected setDryLevel(level: f32, frames: i32): void {
    this.reverb.dry.rampToWidth(level, level, frames);
  }

  /** Sets the wet level and its stereo width. */
  protected setWetLevel(level: f32, width: f32, frames: i32): void {
    this.reverb.wet.rampToWidth(level, level * width, frames);
  }
}
