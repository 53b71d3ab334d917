import { resampleChannels } from '../../audio/resample';
import type { SampleChannel } from '../../audio/samples';
import { isCancellation } from '../../core/command';
import { createYielder } from '../../core/yielder';
import type { DecodeControls, OpenedAudio } from '../formats/decoded-audio';

/**
 * The sound of files that were joined, one after the other, as the first of them has it: at its rate, with its channels
 * and its texts. One that cannot be decoded is left out, and the flaw tells.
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
    const isAlike = sampleRate === first.sampleRate;
    sounds.push(
      isAlike ? channels : await resampleChannels(channels, sampleRate, first.sampleRate, createYielder()),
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
