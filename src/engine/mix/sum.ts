import { automationFrames } from './fader';

/** Room for one piece of mixing in each channel. */
export function makeBuffers(channels: number): readonly Float32Array[] {
  return Array.from({ length: channels }, () => new Float32Array(automationFrames));
}

/** Where tracks meet: a bus's input, or the master. */
export class Sum {
  readonly channels: readonly Float32Array[];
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
