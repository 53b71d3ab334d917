import { automationFrames } from './fader';

/** Room for one piece of mixing in each channel. Sums are rounded to samples only when they leave the mixer. */
export function makeBuffers(channels: number): readonly Float64Array[] {
  return Array.from({ length: channels }, () => new Float64Array(automationFrames));
}

/** Where tracks meet: a bus's input, or the master. */
export class Sum {
  readonly channels: readonly Float64Array[];
  /** Whether a track has fed it in this piece. */
  fed = false;

  constructor(channels: number) {
    this.channels = makeBuffers(channels);
  }

  clear(): void {
    this.fed = false;
    for (const channel of this.channels) channel.fill(0);
  }
}
