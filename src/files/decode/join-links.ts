import { resampleChannels } from '../../audio/resample';
import type { SampleChannel } from '../../audio/samples';
import { isCancellation } from '../../core/command';
import { createYielder } from '../../core/yielder';
import type { DecodeControls, OpenedAudio } from '../formats/decoded-audio';

/**
 * Concatenates the audio of concatenated files, with the sample rate, channels and tags of the first one. Files that
 * can't be decoded are skipped and reported as a flaw.
 */
export async function joinLinks(
  links: readonly Blob[],
  decode: (link: Blob, controls: DecodeControls) => Promise<OpenedAudio>,
  { onProgress, signal }: DecodeControls,
): Promise<OpenedAudio> {
  const size = links.reduce((sum, link) => sum + link.size, 0);
  const parts: OpenedAudio[] = [];
  let failure: unknown;
  let done = 0;
  for (const link of links) {
    const progress = (fraction: number) => onProgress?.((done + fraction * link.size) / size);
    try {
      parts.push(await decode(link, { signal, onProgress: progress }));
    } catch (error) {
      if (isCancellation(error)) throw error;
      failure ??= error;
    }
    done += link.size;
  }
  const [first] = parts;
  if (!first) throw failure;
  const sounds: (readonly SampleChannel[])[] = [];
  for (const { channels, sampleRate } of parts) {
    const isSameRate = sampleRate === first.sampleRate;
    sounds.push(
      isSameRate ? channels : await resampleChannels(channels, sampleRate, first.sampleRate, createYielder()),
    );
  }
  return {
    ...first,
    channels: first.channels.map((channel, i) =>
      channel.concat(...sounds.slice(1).map((channels) => channels[i] ?? channels[0])),
    ),
    flaw: failure ? 'damaged' : parts.find(({ flaw }) => flaw)?.flaw,
  };
}
