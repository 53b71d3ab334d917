/** Values that an effect needs beside its parameters: a noise print, an impulse response, a curve. */
export interface ChainData {
  /** The effect's data slot. */
  slot: number;
  /** Changes whenever the values do. */
  id: string;
  values: Float32Array;
}

/**
 * Which two channels an effect takes and writes: -1 in is silence, -1 out leaves the channel dry. In a mix of six, where
 * they go straight through, `out` names all of them.
 */
export interface ChannelRoute {
  in: [first: number, second: number];
  out: [first: number, second: number, ...others: number[]];
}

/** Whether there are two routes, and the same ones. */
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
  /** Names the effect's slot, and so its running instance, across successive graphs. */
  key: string;
  /** The DSP module's effect kind. */
  kind: number;
  /** In the order of the effect's definition; switches are 0 or 1. */
  params: number[];
  data?: ChainData[];
  enabled: boolean;
  /** Frames for which it sounds on after its input. Absent: none. */
  tail?: number;
  /** Frames of sound that it has to hear before it is heard itself. Absent: as few as most effects need. */
  runIn?: number;
  /** Keeps running while bypassed, unheard, so that it is in step when switched on. */
  shadow?: boolean;
  /** Share of the effect in its output, 0 to 1. Absent: all of it. */
  mix?: number;
  /** 6 for an instance that works on all channels of a 5.1 mix. */
  channels?: number;
  route?: ChannelRoute;
  /** Reports live values, such as gain reduction. */
  readout?: boolean;
}
