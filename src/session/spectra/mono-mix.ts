/** A single channel itself, else the mean of all. */
export function monoMix(channels: readonly Float32Array[]): Float32Array {
  if (channels.length === 1) return channels[0];
  const mono = new Float32Array(channels[0]?.length ?? 0);
  for (const channel of channels) addShare(mono, channel, 1 / channels.length);
  return mono;
}

function addShare(mono: Float32Array, channel: Float32Array, share: number): void {
  for (let i = 0; i < mono.length; i++) mono[i] += share * channel[i];
}
