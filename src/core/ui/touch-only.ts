/** Whether the device has no mouse, trackpad or pen, and so hardly a keyboard. Hints leave out keys and dropping then. */
export function isTouchOnly(): boolean {
  return !matchMedia('(any-pointer: fine)').matches;
}
