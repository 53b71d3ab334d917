import type { DecodedFile } from './formats/decode';

/** How a decoding thread answers. It is sent one WAV or AIFF file. */
export type DecodeReply =
  | { readonly type: 'decoded'; readonly audio: DecodedFile }
  | { readonly type: 'failed'; readonly message: string };
