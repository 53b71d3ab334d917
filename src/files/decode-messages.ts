import type { FileFacts } from './formats/decode';

/** How a decoding thread answers. It is sent one WAV or AIFF file. */
export type DecodeReply =
  /** The next samples of every channel. */
  | { readonly type: 'part'; readonly channels: Float32Array<ArrayBuffer>[] }
  | { readonly type: 'done'; readonly facts: FileFacts }
  | { readonly type: 'failed'; readonly message: string };
