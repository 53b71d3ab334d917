import { flushDenormals } from '../kit/denormals';
import { floatAt, setFloat } from '../kit/floats';
import { allocateFloats } from '../kit/memory';
import { onePoleCoefficient } from '../kit/one-pole';
import { pieceBytes, pieceFrames } from './delay-lines';
import { MultiTapDelay } from './multi-tap-delay';

/** In metres a second. */
export const speedOfSound: f32 = 343;

/** The delay of the latest reflections that count as early, in seconds. */
const maxDelay: f32 = 0.25;

/** The interaural time difference of sound from one side, in seconds. */
const interauralDelay: f32 = 0.00026;

/** The distance of each channel from the middle of the room, relative to its width. */
const sourceDistance: f32 = 0.13;

/** The low-pass cutoff of the softest and of the hardest walls, in Hz. */
const softCutoff: f32 = 2500;
const hardCutoff: f32 = 15000;

/** The share of the remaining change of the walls' low-pass coefficient that is made in each piece. */
const smoothing: f32 = 0.06;

/** The highest order of reflections: the number of walls they have met. */
const maxOrder: i32 = 2;

/**
 * The early reflections of a rectangular room by the image source method of Allen and Berkley. They convey the size of
 * the room and the position of the source.
 */
export class EarlyReflections {
  private taps: MultiTapDelay;
  private room: usize = allocateFloats(5);
  private targetRoom: usize = allocateFloats(5);
  /** The low-passed input: left and right after one wall, then after two. */
  private reflected: usize = allocateFloats(4 * pieceFrames);
  private states: usize = allocateFloats(4);
  /** The coefficient of the low-pass. */
  private coefficient: f32 = 0;
  private targetCoefficient: f32 = 0;

  constructor(private rate: f32) {
    this.taps = new MultiTapDelay(2 * maxOrder, <i32>(maxDelay * rate), 48);
  }

  clear(): void {
    this.taps.clear();
    memory.fill(this.states, 0, 16);
    setFloat(this.room, 0, 0);
  }

  /**
   * Sets the size of the room in metres, the `position` of the source between the left wall at -1 and the right one at
   * 1, and the `hardness` of the walls from 0 to 1.
   */
  setRoom(width: f32, depth: f32, height: f32, position: f32, hardness: f32): void {
    setFloat(this.targetRoom, 0, width);
    setFloat(this.targetRoom, 1, depth);
    setFloat(this.targetRoom, 2, height);
    setFloat(this.targetRoom, 3, position);
    setFloat(this.targetRoom, 4, hardness);
  }

  /** Writes the reflections of a piece of both channels. */
  process(left: usize, right: usize, leftEchoes: usize, rightEchoes: usize): void {
    if (this.taps.steady && memory.compare(this.room, this.targetRoom, 20) != 0) this.updateTaps();
    this.filter(left, right);
    for (let line = 0; line < 2 * maxOrder; line++) {
      this.taps.write(line, this.reflected + <usize>line * pieceBytes);
    }
    this.taps.read(leftEchoes, rightEchoes);
  }

  private filter(left: usize, right: usize): void {
    this.coefficient += smoothing * (this.targetCoefficient - this.coefficient);
    const coefficient = this.coefficient;
    const feedback: f32 = 1 - coefficient;
    let left1 = load<f32>(this.states);
    let right1 = load<f32>(this.states, 4);
    let left2 = load<f32>(this.states, 8);
    let right2 = load<f32>(this.states, 12);
    let target = this.reflected;
    for (const end = left + pieceBytes; left < end; left += 4, right += 4, target += 4) {
      // The output of the first wall is the input of the second.
      left2 = left2 * feedback + left1 * coefficient;
      right2 = right2 * feedback + right1 * coefficient;
      left1 = left1 * feedback + load<f32>(left) * coefficient;
      right1 = right1 * feedback + load<f32>(right) * coefficient;
      store<f32>(target, left1);
      store<f32>(target, right1, pieceBytes);
      store<f32>(target, left2, 2 * pieceBytes);
      store<f32>(target, right2, 3 * pieceBytes);
    }
    v128.store(this.states, flushDenormals(f32x4(left1, right1, left2, right2)));
  }

  private updateTaps(): void {
    memory.copy(this.room, this.targetRoom, 20);
    this.taps.beginTaps();
    const cutoff = softCutoff * Mathf.pow(hardCutoff / softCutoff, floatAt(this.room, 4));
    this.targetCoefficient = onePoleCoefficient(cutoff, this.rate);
    if (this.taps.steady) this.coefficient = this.targetCoefficient;
    // The first pass measures the energy of all reflections. The second one scales it to that of the input, of which
    // the walls then absorb half.
    const energy = this.addReflections(0);
    this.addReflections(Mathf.sqrt(4 / max<f32>(1e-12, energy)));
  }

  /** Adds all reflections with a gain, or none if that is 0. Returns their energy at a gain of 1. */
  private addReflections(gain: f32): f32 {
    const width = floatAt(this.room, 0);
    const depth = floatAt(this.room, 1);
    const height = floatAt(this.room, 2);
    const reflectivity: f32 = 0.55 + 0.4 * floatAt(this.room, 4);
    let energy: f32 = 0;
    for (let source = 0; source < 2; source++) {
      const side: f32 = source ? sourceDistance : -sourceDistance;
      const position = width * (0.5 + 0.34 * floatAt(this.room, 3) + side);
      const direct = distance(position - 0.47 * width, 0.4 * depth, 0.12 * height);
      for (let i = -maxOrder; i <= maxOrder; i++) {
        const x = imagePosition(position, width, i) - 0.47 * width;
        for (let j = -maxOrder; j <= maxOrder; j++) {
          const y = imagePosition(0.71 * depth, depth, j) - 0.31 * depth;
          for (let k = -1; k <= 1; k++) {
            const order = abs(i) + abs(j) + abs(k);
            if (order == 0 || order > maxOrder) continue;
            const z = imagePosition(0.55 * height, height, k) - 0.43 * height;
            const path = distance(x, y, z);
            // With equal signs, the images would add up to a boom in small rooms.
            const sign: f32 = (3 * i + 5 * j + k) & 2 ? -1 : 1;
            const level = (sign * direct * (order == 1 ? reflectivity : reflectivity * reflectivity)) / path;
            energy += level * level;
            if (gain == 0) continue;
            const right = x / path;
            const line = source + 2 * (order - 1);
            const delay = (path - direct) / speedOfSound;
            this.addTap(
              0,
              line,
              delay + interauralDelay * right,
              gain * level * Mathf.sqrt(0.5 - 0.42 * right),
            );
            this.addTap(
              1,
              line,
              delay - interauralDelay * right,
              gain * level * Mathf.sqrt(0.5 + 0.42 * right),
            );
          }
        }
      }
    }
    return energy;
  }

  private addTap(ear: i32, line: i32, delay: f32, gain: f32): void {
    // The latency of the room is a piece.
    this.taps.add(ear, line, max(0, <i32>(delay * this.rate + 0.5) - pieceFrames), gain);
  }
}

/** The position of the image of a source in a row of mirrored rooms of one length. */
function imagePosition(position: f32, length: f32, room: i32): f32 {
  return room & 1 ? <f32>(room + 1) * length - position : <f32>room * length + position;
}

function distance(x: f32, y: f32, z: f32): f32 {
  return Mathf.sqrt(x * x + y * y + z * z);
}
