import type { DecodedFile } from './formats/decode';

/** What the page sends to the decoding thread. One file a thread. */
export interface DecodeRequest {
  readonly file: Blob;
  readonly name: string;
}

/** How the thread answers. */
export type DecodeReply =
  | { readonly type: 'decoded'; readonly audio: DecodedFile }
  | { readonly type: 'failed'; readonly message: string };
