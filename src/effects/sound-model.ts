import type { SampleChannel } from '../audio/samples';
import { UserError } from '../core/command';
import { runEffectTask } from './apply/run-process';
import { soundRemover } from './catalogue/sound-remover';
import type { EffectValues } from './params';
import { normalizeValues } from './values';

/** The settings that the basis spectra depend on. If they change, the model is learned again. */
export interface SoundBasesSettings {
  /** The FFT size. */
  readonly fft: number;
  /** The number of basis spectra. */
  readonly k: number;
  readonly learnIters: number;
}

/** A sound that Sound Remover has learned from an example, as basis spectra (non-negative matrix factorization). */
export interface SoundModel {
  /** Unique until the page closes. */
  readonly id: number;
  readonly rate: number;
  readonly seconds: number;
  /** The example in mono. */
  readonly samples: Float32Array<ArrayBuffer>;
  /** `w` has the basis spectra in sequence, each with fft / 2 + 1 values. */
  readonly bases: SoundBasesSettings & { readonly w: Float32Array<ArrayBuffer> };
}

/** Longer examples are truncated. */
export const maxExampleSeconds = 15;

let lastId = 0;

/** Learns a sound from audio that contains nothing else. The values are those of Sound Remover. */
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
