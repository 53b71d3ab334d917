/** Sample rates by their index in AAC headers. */
export const aacSampleRates = [
  96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350,
];

/** Frames in an AAC packet. */
export const aacPacketFrames = 1024;

/** The audio object type of AAC-LC. */
const lowComplexity = 2;

/** Builds the AudioSpecificConfig of AAC-LC, which MP4 files contain for decoders. */
export function audioSpecificConfig(sampleRate: number, channels: number): Uint8Array<ArrayBuffer> {
  const index = aacSampleRates.indexOf(sampleRate);
  if (index < 0) return audioSpecificConfig(44100, 2);
  return new Uint8Array([(lowComplexity << 3) | (index >> 1), ((index & 1) << 7) | (channels << 3)]);
}
