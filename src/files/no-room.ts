import { formatFileSize } from '../core/ui/byte-size';

/** For a file that the browser could not keep. Its own errors have no words for it, or the wrong ones. */
export function noRoomFor({ size }: Blob): Error {
  return new Error(`The browser has no room for a file of ${formatFileSize(size)}.`);
}
