import type { SampleType } from './export-options';

export function channelCountLabel(count: number): string {
  return ['Mono', 'Stereo'][count - 1] ?? `${count} Channels`;
}

export function bitDepthLabel(bitDepth: number): string {
  return bitDepth === 32 ? '32-bit (float)' : `${bitDepth}-bit`;
}

/** Formats a sample type: "48000 Hz Stereo, 24-bit". Lossy formats have no bit depth. */
export function sampleTypeSummary({ sampleRate, channels, bitDepth }: SampleType): string {
  const type = `${sampleRate} Hz ${channelCountLabel(channels)}`;
  return bitDepth ? `${type}, ${bitDepthLabel(bitDepth)}` : type;
}
