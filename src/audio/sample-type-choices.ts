import type { AudioDocument } from './audio-document';

type Choices = readonly (readonly [value: number, label: string])[];

export const channelChoices: Choices = [
  [1, 'Mono'],
  [2, 'Stereo'],
];

export const bitDepthChoices: Choices = [
  [8, '8'],
  [16, '16'],
  [24, '24'],
  [32, '32 (float)'],
];

/** The lowest bit depth among the choices that preserves all samples of the document. */
export function sourceBitDepth({ info }: AudioDocument): number {
  return bitDepthChoices.find(([bits]) => bits >= info.bitDepth)?.[0] ?? 32;
}
