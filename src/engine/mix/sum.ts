import { automationFrames } from './fader';

/** Room for one piece of mixing in each channel. Sums are rounded to samples only when they leave the mixer. */
export function makeBuffers(channels: number): readonly Float64Array[] {
  return Array.from({ length: channels }, () => new Float64Array(automationFrames));
}

/** Where signals meet: what feeds a track, or the master. */
export class Sum {
  readonly channels: readonly Float64Array[];
  /** Whether something has fed it in this piece. */
  fed = false;
  /** Its place in the order of mixing. What comes from behind it would arrive after it has been heard. */
  place = 0;
  /** By how many frames its latest signal is late at least, and by how many all of them are once that is made up for. */
  earliest = 0;
  late = 0;

  constructor(channels: number) {
    this.channels = makeBuffers(channels);
  }

  clear(): void {
    if (this.fed) for (const channel of this.channels) channel.fill(0);
    this.fed = false;
  }
}
