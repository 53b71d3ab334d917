import { clamp } from '../kit/clamp';
import { LiveRoom } from '../reverb/live-room';
import { Room } from '../reverb/room';
import { StereoEffect } from './stereo-effect';

/** The base of algorithmic reverbs: sends the sound to a room and mixes in its reverberation. */
export abstract class RoomEffect extends StereoEffect {
  protected live: LiveRoom;

  constructor(rate: f32, channels: i32) {
    super(rate, channels);
    this.live = new LiveRoom(rate);
  }

  clear(): void {
    this.live.clear();
  }

  protected renderStereo(left: usize, right: usize, frames: i32): void {
    this.live.process(left, right, frames);
  }

  protected get room(): Room {
    return this.live.room;
  }

  /** Converts a percentage to a factor. */
  protected part(index: i32, most: f32 = 1): f32 {
    return clamp(this.value(index) / 100, 0, most);
  }

  /** The smoothed state of a switch, from 0 to 1. */
  protected toggle(index: i32): f32 {
    return clamp(this.value(index), 0, 1);
  }

  /**
   * Sets the decay time in ms, and that of the highs as a share of it. Lows decay more slowly, as in most rooms.
   */
  protected ring(index: i32, highs: f32): void {
    const seconds = clamp(this.value(index) / 1000, 0.05, 30);
    this.room.late.setDecay(seconds * 1.1, seconds, seconds * highs);
  }

  /** Sets the stereo width of the send: `sum` goes from 0, unchanged, to 1, mono. */
  protected send(sum: f32, frames: i32): void {
    this.live.send.rampToWidth(1, 1 - sum, frames);
  }

  /** Sets the dry level. */
  protected keep(level: f32, frames: i32): void {
    this.live.dry.rampToWidth(level, level, frames);
  }

  /** Sets the wet level and its stereo width. */
  protected hear(level: f32, width: f32, frames: i32): void {
    this.live.wet.rampToWidth(level, level * width, frames);
  }
}
