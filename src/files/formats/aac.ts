/** Sample rates by the index that AAC headers hold. */
export const aacSampleRates = [
  96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350,
];

/** What an AAC packet decodes to. */
export const aacPacketFrames = 1024;

/** The number of plain AAC among its relatives. */
const lowComplexity = 2;

/** How MP4 files describe plain AAC to a decoder. */
export function audioSpecificConfig(sampleRate: number, channels: number): Uint8Array<ArrayBuffer> {
  const index = aacSampleRates.indexOf(sampleRate);
  if (index < 0) return audioSpecificConfig(44100, 2);
  return new Uint8Array([(lowComplexity << 3) | (index >> 1), ((index & 1) << 7) | (channels << 3)]);
}
