import { mixToMono } from '../../audio/channels';
import type { DspModule } from '../../engine/dsp';
import { pieceFrames, readChannels } from '../pieces';
import type { EffectJob } from '../range-job';
import type { SoundBasesSettings, SoundModel } from '../sound-model';

export interface SoundRemoverValues {
  readonly complexity: number;
  readonly passes: number;
  readonly contentComplexity: number;
  readonly contentPasses: number;
  readonly strength: number;
  readonly reduceBy: number;
  readonly sensitivity: number;
  readonly fftSize: number;
  readonly speech: boolean;
  readonly enhanced: boolean;
  readonly suppression: number;
}

/** The length of the crossfades between successive pieces. */
const overlapFrames = 8192;

/** Learns the basis spectra of a sound. */
export async function learnSound({
  channels,
  length,
  rate,
  values,
  dsp,
}: EffectJob<SoundRemoverValues>): Promise<Omit<SoundModel, 'id'>> {
  const samples = mixToMono(await readChannels(channels, 0, length));
  const settings = settingsFor(values);
  const w = learnBases(dsp, samples, settings);
  return { rate, seconds: length / rate, samples, bases: { ...settings, w } };
}

/** Removes a learned sound from the audio. */
export async function removeSound(
  job: EffectJob<SoundRemoverValues, { readonly soundModel: SoundModel }>,
): Promise<void> {
  const { length, rate, values, extra, dsp, onProgress } = job;
  const channels = job.channels.filter(({ selected }) => selected);
  const { fft, k, ...learning } = settingsFor(values);
  const bases = dsp.copyIn(basesFor(dsp, extra.soundModel, { fft, k, ...learning }, rate));
  onProgress(0.02);

  let previousOverlap: Float32Array[] = [];
  for (let from = 0, end = 0; end < length; from += pieceFrames) {
    end = Math.min(length, from + pieceFrames + overlapFrames);
    const frames = end - from;
    const buffer = dsp.floats(channels.length * frames);
    const pieces = await readChannels(channels, from, end);
    pieces.forEach((piece, c) => buffer.view().set(piece, c * frames));
    dsp.x.rs_sound_remove(
      buffer.ptr,
      channels.length,
      frames,
      fft,
      bases.ptr,
      k,
      values.contentComplexity,
      values.contentPasses,
      values.strength / 100,
      -values.reduceBy,
      2 ** ((values.sensitivity - 5) / 2),
      values.speech ? 1 : 0,
      rate,
      values.enhanced ? values.suppression / 100 : 0,
    );
    const cleaned = pieces.map((_, c) => buffer.view().slice(c * frames, (c + 1) * frames));
    buffer.free();
    previousOverlap.forEach((old, c) => {
      for (let i = 0; i < old.length; i++) {
        const share = (i + 0.5) / overlapFrames;
        cleaned[c][i] = old[i] * (1 - share) + cleaned[c][i] * share;
      }
    });
    const done = end === length ? frames : pieceFrames;
    cleaned.forEach((samples, c) => channels[c].write(samples.subarray(0, done)));
    previousOverlap = cleaned.map((samples) => samples.subarray(done));
    onProgress(0.02 + (0.98 * end) / length);
  }
}

function settingsFor({ fftSize, complexity, passes }: SoundRemoverValues): SoundBasesSettings {
  return { fft: fftSize, k: complexity, learnIters: 20 + 2 * passes };
}

/** Returns the basis spectra of the model if they have the right settings, or else learns them again, which is slow. */
function basesFor(
  dsp: DspModule,
  { bases, samples, rate: ownRate }: SoundModel,
  settings: SoundBasesSettings,
  rate: number,
): Float32Array {
  const { fft, k, learnIters } = settings;
  const isCurrent = bases.fft === fft && bases.k === k && bases.learnIters === learnIters && ownRate === rate;
  if (isCurrent) return bases.w;
  return learnBases(dsp, ownRate === rate ? samples : dsp.resample(samples, ownRate, rate), settings);
}

function learnBases(
  dsp: DspModule,
  samples: Float32Array,
  { fft, k, learnIters }: SoundBasesSettings,
): Float32Array<ArrayBuffer> {
  const example = dsp.copyIn(samples);
  const out = dsp.floats(k * (fft / 2 + 1));
  dsp.x.rs_sound_learn(example.ptr, example.n, fft, k, learnIters, out.ptr);
  const bases = out.view().slice();
  example.free();
  out.free();
  return bases;
}
