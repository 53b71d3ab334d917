/**
 * Whether the device has no mouse, trackpad or pen, and so hardly a keyboard. Hints then mention neither shortcuts nor
 * drag and drop.
 */
export function isTouchOnly(): boolean {
  return !matchMedia('(any-pointer: fine)').matches;
}
