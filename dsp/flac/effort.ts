/** The search effort at a compression level. */
export class Effort {
  constructor(
    /** Frames per block. */
    readonly blockSize: i32,
    readonly stereo: StereoSearch,
    /** The maximum order of linear predictors. 0: fixed ones only. */
    readonly taps: i32,
    /** The maximum partition order: a block has up to 2 to this power Rice parameters. */
    readonly partitionOrder: i32,
    /** Predictors are fitted to the whole block, and with 2 or more to its halves, thirds and so on. */
    readonly divisions: i32,
  ) {}
}

export const enum StereoSearch {
  /** Left and right only. */
  Off,
  /** The pair with the smallest estimated size. */
  Estimated,
  /** Encodes left, right, middle and side, and keeps the smallest pair. */
  Full,
}

/** The effort at a level from 0, the fastest, to 8, the smallest. */
export function effortOf(level: i32): Effort {
  switch (level) {
    case 0:
      return new Effort(1152, StereoSearch.Off, 0, 3, 0);
    case 1:
      return new Effort(1152, StereoSearch.Estimated, 0, 3, 0);
    case 2:
      return new Effort(1152, StereoSearch.Full, 0, 3, 0);
    case 3:
      return new Effort(4096, StereoSearch.Off, 6, 4, 1);
    case 4:
      return new Effort(4096, StereoSearch.Estimated, 8, 4, 1);
    case 5:
      return new Effort(4096, StereoSearch.Full, 8, 5, 1);
    case 6:
      return new Effort(4096, StereoSearch.Full, 8, 6, 2);
    case 7:
      return new Effort(4096, StereoSearch.Full, 12, 6, 2);
    default:
      return new Effort(4096, StereoSearch.Full, 12, 6, 3);
  }
}
