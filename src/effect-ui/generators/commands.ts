import { activeAudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { nullIfCancelled } from '../../core/command';
import { runWithProgress } from '../../core/ui/progress';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectEditorFactory } from '../editor';
import { noise, silence, tones } from './definitions';
import { openGeneratorDialog } from './dialog';
import { type Generated, generate } from './generate';
import type { GeneratedSound, GenerateRequest } from './generate-channels';
import { generatorChannels, generatorRate } from './generator-settings';
import { noiseEditor } from './noise-editor';
import { type Placement, type PlaceOptions, placeGeneratedAudio } from './place-audio';
import { toneEditor } from './tone-editor';

/** The maximum length of a preview. */
const previewSeconds = 20;

export const generateTones = (app: App) => run(app, tones, toneEditor, (values) => ({ tones: values }));
export const generateNoise = (app: App) => run(app, noise, noiseEditor, (values) => ({ noise: values }));

/** Generates silence, which is always inserted and replaces nothing. */
export async function generateSilence(app: App): Promise<unknown> {
  const file = activeAudioDocument(app);
  const rate = generatorRate(app);
  const values = await openGeneratorDialog(app, silence);
  if (!values) return null;
  const silent = SampleChannel.silence(Math.round(values.duration * rate));
  const options = { file, label: 'Generate Silence', name: 'Silence', placement: 'insert' } as const;
  return placeGeneratedAudio(app, [silent], rate, options);
}

/** Generates sound with a progress dialog, and places it. */
export async function runGenerator(
  app: App,
  produce: (signal: AbortSignal, onProgress: (fraction: number) => void) => Promise<Generated>,
  options: PlaceOptions,
): Promise<unknown> {
  const generated = await nullIfCancelled(runWithProgress(options.label, produce));
  return (
    generated &&
    placeGeneratedAudio(app, generated.channels.map(SampleChannel.fromSamples), generated.rate, options)
  );
}

async function run<Values extends { readonly duration: number; readonly placement: Placement }>(
  app: App,
  def: EffectDefinition<Values>,
  body: EffectEditorFactory,
  soundOf: (values: Values) => GeneratedSound,
): Promise<unknown> {
  // The same seed for preview and result, so that both sound the same.
  const seed = (Date.now() & 0x7fffffff) | 1;
  const file = activeAudioDocument(app);
  const rate = generatorRate(app);
  const channels = generatorChannels(app);
  const request = (values: Values): GenerateRequest => ({ sound: soundOf(values), rate, channels, seed });
  const values = await openGeneratorDialog(app, def, {
    body,
    preview: (current, signal) => {
      const duration = Math.min(previewSeconds, current.duration);
      return generate(request({ ...current, duration }), signal);
    },
  });
  if (!values) return null;
  return runGenerator(app, (signal, onProgress) => generate(request(values), signal, onProgress), {
    file,
    label: def.name,
    name: def.name.replace('Generate ', ''),
    placement: values.placement,
  });
}
