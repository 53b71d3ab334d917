/** Returns "Mono", "Stereo" or the number of channels. */
export function channelsText(count: number): string {
  return ['Mono', 'Stereo'][count - 1] ?? String(count);
}

/** Empty if the bit depth is unknown. */
export function bitDepthText(bits: number): string {
  return bits === 32 ? '32 (float)' : bits ? String(bits) : '';
}
