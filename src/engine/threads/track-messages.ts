import type { ChannelMap } from '../channel-map';

/** Commands to the worker that reads a track. It answers with capture reports. */
export type TrackCommand =
  | { type: 'read'; readable: ReadableStream<AudioData>; map: ChannelMap }
  /** Switched off, it sends the input up to now and then `end`. */
  | { type: 'record'; on: boolean };
