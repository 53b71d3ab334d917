/** A table of values for an effect: a noise print, an impulse response, a curve. */
export interface ChainData {
  /** The effect's data slot. */
  slot: number;
  /** Changes whenever the values do. */
  id: string;
  values: Float32Array;
}

/**
 * The channel routing of an effect: `in` has the channel for each of its two inputs (-1: silence), and `out` has its
 * output for each channel of the signal (-1: stays dry). A 5.1 mix is not rerouted, and `out` lists all six channels.
 */
export interface ChannelRoute {
  in: [first: number, second: number];
  out: [first: number, second: number, ...others: number[]];
}

/** Whether both routes exist and are equal. */
export function sameRoute(a: ChannelRoute | null | undefined, b: ChannelRoute | null | undefined): boolean {
  if (!a || !b) return false;
  return isSameList(a.in, b.in) && isSameList(a.out, b.out);
}

function isSameList(a: readonly number[], b: readonly number[]): boolean {
  if (a.length !== b.length) return false;
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false;
  return true;
}

/** One effect in a chain. */
export interface ChainEntry {
  /** Identifies the running instance across successive graphs. */
  key: string;
  /** The DSP module's effect kind. */
  kind: number;
  /** In the order of the effect's definition; switches are 0 or 1. */
  params: number[];
  data?: ChainData[];
  enabled: boolean;
  /** The tail after its input has ended, in frames. Absent: none. */
  tail?: number;
  /** The pre-roll that it needs to settle, in frames. Absent: the usual one. */
  preRoll?: number;
  /** The audio on each side of a range that it needs to process the range's edges, in frames. Absent: none. */
  contextFrames?: number;
  /** Keeps processing while bypassed, so that its state is current when it is switched on. */
  shadow?: boolean;
  /** The dry/wet mix, 0 to 1. Absent: 1, only wet. */
  mix?: number;
  /** 6 for an instance that works on all channels of a 5.1 mix. */
  channels?: number;
  route?: ChannelRoute;
  /** Reports live values, such as gain reduction. */
  readout?: boolean;
}
