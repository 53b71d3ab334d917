import type { SampleChannel } from '../audio/samples';
import { UserError } from '../core/command';
import { runEffectTask } from './apply/run-process';
import { soundRemover } from './catalogue/sound-remover';
import type { EffectValues } from './params';
import { normalizeValues } from './values';

/** What the spectra of a sound depend on. With other settings they are learned anew. */
export interface SoundBasesSettings {
  /** Frames of a transform. */
  readonly fft: number;
  /** How many spectra make up the sound. */
  readonly k: number;
  readonly learnIters: number;
}

/** A sound that the Sound Remover has been shown by example. */
export interface SoundModel {
  /** Unique while the page lives. */
  readonly id: number;
  readonly rate: number;
  readonly seconds: number;
  /** The example, in mono. */
  readonly samples: Float32Array<ArrayBuffer>;
  /** `w` holds the spectra one after the other, each of fft / 2 + 1 values. */
  readonly bases: SoundBasesSettings & { readonly w: Float32Array<ArrayBuffer> };
}

/** Longer examples are cut. */
export const maxExampleSeconds = 15;

let lastId = 0;

/** Learns a sound from audio that holds nothing else. The values are those of the Sound Remover. */
export async function trainSoundModel(
  channels: readonly SampleChannel[],
  rate: number,
  values: EffectValues = {},
  { signal }: { signal?: AbortSignal } = {},
): Promise<SoundModel> {
  if ((channels[0]?.length ?? 0) < normalizeValues(soundRemover, values).fftSize) {
    throw new UserError('Select at least a fraction of a second of the sound to learn it.');
  }
  const example = channels.map((channel) => channel.slice(0, Math.round(maxExampleSeconds * rate)));
  const learned = await runEffectTask(soundRemover, 'learn', example, rate, { values, signal });
  return { ...(learned as Omit<SoundModel, 'id'>), id: ++lastId };
}
