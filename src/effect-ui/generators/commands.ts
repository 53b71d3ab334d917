import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { unlessCancelled } from '../../core/command';
import { runWithProgress } from '../../core/ui/progress';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import type { EffectDialogContext } from '../editor';
import { noise, silence, tones } from './definitions';
import { openGeneratorDialog } from './dialog';
import { type Generated, generate } from './generate';
import type { GenerateRequest } from './generate-channels';
import { generatorChannels, generatorRate } from './generator-settings';
import { buildNoiseBody } from './noise-body';
import { type PlaceOptions, placeGeneratedAudio } from './place-audio';
import { buildToneBody } from './tone-body';

/** No preview is longer. */
const previewSeconds = 20;

export const generateTones = (app: App) => run(app, 'tones', tones, buildToneBody, true);
export const generateNoise = (app: App) => run(app, 'noise', noise, buildNoiseBody, false);

/** Silence always goes between what is there. */
export async function generateSilence(app: App): Promise<unknown> {
  const values = await openGeneratorDialog(app, silence);
  if (!values) return null;
  const rate = generatorRate(app);
  const silent = SampleChannel.silence(Math.round(Number(values.duration) * rate));
  const options = { label: 'Generate Silence', name: 'Silence', placement: 'insert' } as const;
  return placeGeneratedAudio(app, [silent], rate, options);
}

/** Makes the sound while its progress shows, and places it. */
export async function runGenerator(
  app: App,
  produce: (signal: AbortSignal, onProgress: (fraction: number) => void) => Promise<Generated>,
  options: PlaceOptions,
): Promise<unknown> {
  const made = await unlessCancelled(runWithProgress(options.label, produce));
  return made && placeGeneratedAudio(app, made.channels.map(SampleChannel.fromSamples), made.rate, options);
}

async function run(
  app: App,
  generator: GenerateRequest['generator'],
  def: EffectDefinition,
  body: (context: EffectDialogContext) => HTMLElement,
  wide: boolean,
): Promise<unknown> {
  // One number for preview and result, so that what was heard is what comes.
  const seed = (Date.now() & 0x7fffffff) | 1;
  const request = (values: EffectValues): GenerateRequest => ({
    generator,
    values,
    rate: generatorRate(app),
    channels: generatorChannels(app),
    seed,
  });
  const values = await openGeneratorDialog(app, def, {
    body,
    wide,
    withPlacement: true,
    preview: (current, signal) => {
      const duration = Math.min(previewSeconds, Number(current.duration));
      return generate(request({ ...current, duration }), signal);
    },
  });
  if (!values) return null;
  return runGenerator(app, (signal, onProgress) => generate(request(values), signal, onProgress), {
    label: def.name,
    name: def.name.replace('Generate ', ''),
    placement: values.placement as PlaceOptions['placement'],
  });
}
