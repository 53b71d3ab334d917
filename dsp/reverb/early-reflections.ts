import { audible } from '../kit/audible';
import { floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleShare } from '../kit/one-pole';
import { pieceBytes, roomPiece } from './line-bank';
import { TapBank } from './tap-bank';

/** In metres a second. */
export const speedOfSound: f32 = 343;

/** The latest reflections that count as early, in seconds. */
const latest: f32 = 0.25;

/** How much later sound from one side reaches the other ear, in seconds. */
const earDelay: f32 = 0.00026;

/** How far apart the two channels stand in the room, as part of its width. */
const spread: f32 = 0.13;

/** Above these frequencies in Hz, the softest and the hardest walls take much away. */
const softest: f32 = 2500;
const hardest: f32 = 15000;

/** New walls come closer by this part in each piece. */
const pace: f32 = 0.06;

/** Walls that a reflection has met, at most. */
const mostWalls: i32 = 2;

/**
 * The first reflections of a rectangular room, from the mirror images of both channels behind its walls
 * (Allen and Berkley). They tell the ear how large the room is and where in it the sound comes from.
 */
export class EarlyReflections {
  private taps: TapBank;
  private room: usize = allocateFloats(5);
  private wantedRoom: usize = allocateFloats(5);
  /** What the walls have taken the highs from: left and right after one wall, then after two. */
  private softened: usize = allocateFloats(4 * roomPiece);
  private states: usize = allocateFloats(4);
  /** How much of each new sample the walls let through to the next. */
  private share: f32 = 0;
  private wantedShare: f32 = 0;

  constructor(private rate: f32) {
    this.taps = new TapBank(2 * mostWalls, <i32>(latest * rate), 48);
  }

  clear(): void {
    this.taps.clear();
    memory.fill(this.states, 0, 16);
    setFloat(this.room, 0, 0);
  }

  /**
   * Sets the room in metres. `place` puts the sound between the left wall at -1 and the right one at 1, and
   * `hardness` tells the walls from soft at 0 to hard at 1.
   */
  setRoom(width: f32, depth: f32, height: f32, place: f32, hardness: f32): void {
    setFloat(this.wantedRoom, 0, width);
    setFloat(this.wantedRoom, 1, depth);
    setFloat(this.wantedRoom, 2, height);
    setFloat(this.wantedRoom, 3, place);
    setFloat(this.wantedRoom, 4, hardness);
  }

  /** Writes the reflections of a piece of either channel. */
  process(left: usize, right: usize, leftEchoes: usize, rightEchoes: usize): void {
    if (this.taps.steady && memory.compare(this.room, this.wantedRoom, 20) != 0) this.build();
    this.soften(left, right);
    for (let line = 0; line < 2 * mostWalls; line++) {
      this.taps.write(line, this.softened + <usize>line * pieceBytes);
    }
    this.taps.read(leftEchoes, rightEchoes);
  }

  private soften(left: usize, right: usize): void {
    this.share += pace * (this.wantedShare - this.share);
    const share = this.share;
    const rest: f32 = 1 - share;
    let left1 = load<f32>(this.states);
    let right1 = load<f32>(this.states, 4);
    let left2 = load<f32>(this.states, 8);
    let right2 = load<f32>(this.states, 12);
    let target = this.softened;
    for (const end = left + pieceBytes; left < end; left += 4, right += 4, target += 4) {
      // What one wall sends back is what the next one hears.
      left2 = left2 * rest + left1 * share;
      right2 = right2 * rest + right1 * share;
      left1 = left1 * rest + load<f32>(left) * share;
      right1 = right1 * rest + load<f32>(right) * share;
      store<f32>(target, left1);
      store<f32>(target, right1, pieceBytes);
      store<f32>(target, left2, 2 * pieceBytes);
      store<f32>(target, right2, 3 * pieceBytes);
    }
    v128.store(this.states, audible(f32x4(left1, right1, left2, right2)));
  }

  private build(): void {
    memory.copy(this.room, this.wantedRoom, 20);
    this.taps.retune();
    const cutoff = softest * Mathf.pow(hardest / softest, floatAt(this.room, 4));
    this.wantedShare = onePoleShare(cutoff, this.rate);
    if (this.taps.steady) this.share = this.wantedShare;
    // The first round finds how loud the reflections are together. The second one makes them as loud as the sound
    // itself, of which the walls then take half.
    const energy = this.reflect(0);
    this.reflect(Mathf.sqrt(4 / max<f32>(1e-12, energy)));
  }

  /** Adds all reflections with a gain, or none when that is 0, and answers their energy without it. */
  private reflect(gain: f32): f32 {
    const width = floatAt(this.room, 0);
    const depth = floatAt(this.room, 1);
    const height = floatAt(this.room, 2);
    const kept: f32 = 0.55 + 0.4 * floatAt(this.room, 4);
    let energy: f32 = 0;
    for (let source = 0; source < 2; source++) {
      const side: f32 = source ? spread : -spread;
      const place = width * (0.5 + 0.34 * floatAt(this.room, 3) + side);
      const direct = distance(place - 0.47 * width, 0.4 * depth, 0.12 * height);
      for (let i = -mostWalls; i <= mostWalls; i++) {
        const x = mirrored(place, width, i) - 0.47 * width;
        for (let j = -mostWalls; j <= mostWalls; j++) {
          const y = mirrored(0.71 * depth, depth, j) - 0.31 * depth;
          for (let k = -1; k <= 1; k++) {
            const walls = abs(i) + abs(j) + abs(k);
            if (walls == 0 || walls > mostWalls) continue;
            const z = mirrored(0.55 * height, height, k) - 0.43 * height;
            const way = distance(x, y, z);
            // Images of one sign would add up to a boom in small rooms.
            const sign: f32 = (3 * i + 5 * j + k) & 2 ? -1 : 1;
            const level = (sign * direct * (walls == 1 ? kept : kept * kept)) / way;
            energy += level * level;
            if (gain == 0) continue;
            const right = x / way;
            const line = source + 2 * (walls - 1);
            const delay = (way - direct) / speedOfSound;
            this.hear(0, line, delay + earDelay * right, gain * level * Mathf.sqrt(0.5 - 0.42 * right));
            this.hear(1, line, delay - earDelay * right, gain * level * Mathf.sqrt(0.5 + 0.42 * right));
          }
        }
      }
    }
    return energy;
  }

  private hear(ear: i32, line: i32, delay: f32, gain: f32): void {
    // What comes out is already a piece late.
    this.taps.add(ear, line, max(0, <i32>(delay * this.rate + 0.5) - roomPiece), gain);
  }
}

/** Where the image of `place` lies in the row of mirrored rooms `length` long. */
function mirrored(place: f32, length: f32, room: i32): f32 {
  return room & 1 ? <f32>(room + 1) * length - place : <f32>room * length + place;
}

function distance(x: f32, y: f32, z: f32): f32 {
  return Mathf.sqrt(x * x + y * y + z * z);
}
