/** "Mono", "Stereo", or how many channels there are. */
export function channelsText(count: number): string {
  return ['Mono', 'Stereo'][count - 1] ?? String(count);
}

/** Empty when the depth is not known. */
export function bitDepthText(bits: number): string {
  return bits === 32 ? '32 (float)' : bits ? String(bits) : '';
}
