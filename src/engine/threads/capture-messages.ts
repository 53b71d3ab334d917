export const captureName = 'quavelle-capture';

/** What the engine tells the capture. Switched off, it sends what it has gathered. */
export type CaptureCommand = { type: 'record'; on: boolean };

export type CaptureReport =
  /** Up to 2048 frames, one array a channel. */
  | { type: 'data'; channels: Float32Array[] }
  /** The input's peaks since the last report, recording or not. */
  | { type: 'meter'; peak: [left: number, right: number] };
