/*
 * Lays out the controls of the sound remover below a bar that learns, saves and loads its sound
 * model. The model is kept on the document and not among the effect values. A saved file holds
 * just the example sound, so loading one means decoding it and training again with the current
 * settings.
 */
import { SampleChannel } from '../../audio/samples';
import { stripExtension } from '../../core/file-names';
import { buildElement } from '../../core/ui/element';
import { soundRemover } from '../../effects/catalogue/sound-remover';
import { maxExampleSeconds, trainSoundModel } from '../../effects/sound-model';
import { defineEffectEditor, type EffectDialogContext } from '../editor';
import { fxGroup, paramControls } from '../form/bound-controls';
import { formatSeconds } from '../seconds-text';
import { createReferenceBar } from './reference-bar';

/** The learned sound model, and the settings of the separation. */
export const createSoundRemoverEditor = defineEffectEditor(soundRemover, { hides: true }, (context) =>
  buildElement(
    'div.fx-column',
    createModelBar(context),
    fxGroup('Sound Model', paramControls(context, ['complexity', 'passes', 'enhanced', 'suppression'])),
    fxGroup('Content', paramControls(context, ['contentComplexity', 'contentPasses'])),
    fxGroup('Removal', paramControls(context, ['strength', 'reduceBy', 'sensitivity'])),
    paramControls(context, ['speech', 'fftSize']),
  ),
);

function createModelBar(context: EffectDialogContext): HTMLElement {
  // Looked up at each use, so the file service has to exist only once the user saves or loads.
  const files = () => context.app.files!;
  return createReferenceBar(context, {
    kind: 'soundModel',
    capture: {
      command: 'fx.learnSoundModel',
      label: 'Learn Sound Model',
      title: 'Learn the sound from the current selection (the sound only)',
    },
    save: {
      label: 'Save the sound model as a WAV file',
      title: 'Save the sound model (its example sound) as a WAV file',
      file({ name, soundModel }) {
        // Saving requires a model on the document. Its samples are written as a single channel at
        // the model's own rate.
        const { samples, rate } = soundModel!;
        return {
          data: files().encodeWav([samples], rate),
          name: `${stripExtension(name) || 'sound'} sound model.wav`,
        };
      },
    },
    load: {
      label: 'Load a sound model from an audio file',
      title: 'Load a sound model: learns from the first 15 s of an audio file',
      async read(file, doc) {
        const { channels, sampleRate } = await files().decodeAudioFile(await file.arrayBuffer(), file.name);
        // Only the start of each channel is used. A shorter file is taken whole, because subarray
        // stops at the end of the data.
        const example = channels.map((samples) =>
          SampleChannel.fromSamples(samples.subarray(0, Math.round(maxExampleSeconds * sampleRate))),
        );
        // The assignment waits for the training, so if decoding or training fails the document
        // keeps the model it had.
        doc.soundModel = await trainSoundModel(example, sampleRate, context.values);
      },
      done: 'Sound model loaded',
      failure: 'Could not load a sound model from that file.',
    },
    status(doc) {
      const model = doc?.soundModel;
      if (!model) return 'Sound model: none';
      return `Sound model: ${formatSeconds(model.seconds)} s example, ${model.bases.k} components`;
    },
  });
}
