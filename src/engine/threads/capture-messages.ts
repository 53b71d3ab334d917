export const captureName = 'quavelle-capture';

/** Commands from the engine to the capture. */
export type CaptureCommand =
  /** Switched off, it sends the rest of its data and then `end`. */
  | { type: 'record'; on: boolean }
  /** The input was closed. The capture ends. */
  | { type: 'close' };

export type CaptureReport =
  /** The first input has arrived. */
  | { type: 'arrival' }
  /** A recording begins. Its first frame was captured at this second of the audio clock. */
  | { type: 'begin'; time: number }
  /** Up to 2048 frames, one array a channel. */
  | { type: 'data'; channels: Float32Array[] }
  /** No more data of this recording follows. */
  | { type: 'end' }
  /** The input's peaks since the last report, recording or not. */
  | { type: 'meter'; peak: [left: number, right: number] };
