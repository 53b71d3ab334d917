export const captureName = 'quavelle-capture';

/** Commands from the engine to the capture. */
export type CaptureCommand =
  /** Switched off, it sends the rest of its data and then `end`. */
  | { type: 'record'; on: boolean }
  /** The input was closed. The capture ends. */
  | { type: 'close' };

/** The times of the first frame of a block. */
export interface BlockTimes {
  /** The arrival, in ms since the epoch, as if each frame arrived by itself. */
  readonly received: number;
  /** The time from capture to arrival in ms, as the system reports it. */
  readonly latency: number;
}

export type CaptureReport =
  /** The first input has arrived. */
  | { type: 'arrival' }
  /** A recording begins. Its first frame was captured at this second of the audio clock. */
  | { type: 'begin'; time: number }
  /** The recorded samples of each channel. Without timestamps, their time follows from `begin`. */
  | { type: 'data'; channels: Float32Array[]; times?: BlockTimes }
  /** No more data of this recording follows. */
  | { type: 'end' }
  /** The input's peaks since the last report, recording or not. */
  | { type: 'meter'; peak: [left: number, right: number] };
