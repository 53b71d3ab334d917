export const captureName = 'quavelle-capture';

/** What the engine tells the capture. */
export type CaptureCommand =
  /** Switched off, it sends what it has gathered, and then `end`. */
  | { type: 'record'; on: boolean }
  /** The input is gone, and the capture with it. */
  | { type: 'close' };

export type CaptureReport =
  /** The device has begun to deliver. */
  | { type: 'arrival' }
  /** Data follows, beginning with what the device heard at this second of the audio clock. */
  | { type: 'begin'; time: number }
  /** Up to 2048 frames, one array a channel. */
  | { type: 'data'; channels: Float32Array[] }
  /** No more data of this recording follows. */
  | { type: 'end' }
  /** The input's peaks since the last report, recording or not. */
  | { type: 'meter'; peak: [left: number, right: number] };
