import { within } from '../kit/range';
import { LiveRoom } from '../reverb/live-room';
import { Room } from '../reverb/room';
import { StereoEffect } from './stereo-effect';

/** Effects that put the sound into a room and add what comes back. */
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

  /** A percentage as a factor. */
  protected part(index: i32, most: f32 = 1): f32 {
    return within(this.value(index) / 100, 0, most);
  }

  /** A switch on its way from 0 to 1. */
  protected toggle(index: i32): f32 {
    return within(this.value(index), 0, 1);
  }

  /**
   * Lets the room decay in a time in ms, and its highs in a part of that. Its lows last longer, as in most
   * rooms.
   */
  protected ring(index: i32, highs: f32): void {
    const seconds = within(this.value(index) / 1000, 0.05, 30);
    this.room.late.setDecay(seconds * 1.1, seconds, seconds * highs);
  }

  /** Sends both channels into the room as they are, or as `sum` grows to 1, their mean from both sides. */
  protected send(sum: f32, frames: i32): void {
    this.live.send.slideToWidth(1, 1 - sum, frames);
  }

  /** Sets how loud the dry sound is. */
  protected keep(level: f32, frames: i32): void {
    this.live.dry.slideToWidth(level, level, frames);
  }

  /** Sets how loud the room is, and how far its sides stand apart. */
  protected hear(level: f32, width: f32, frames: i32): void {
    this.live.wet.slideToWidth(level, level * width, frames);
  }
}
