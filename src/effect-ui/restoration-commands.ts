import { audioCommand } from '../audio/audio-command';
import type { AudioDocument } from '../audio/audio-document';
import { enabledChannels } from '../audio/edits';
import type { App } from '../core/app';
import { nullIfCancelled } from '../core/command';
import { failureText } from '../core/failure-text';
import { runWithProgress } from '../core/ui/progress';
import { measureNoisePrint } from '../effects/noise-print';
import { getEffect } from '../effects/registry';
import { maxExampleSeconds, trainSoundModel } from '../effects/sound-model';
import { loadDsp } from '../engine/dsp';
import { lastValues } from './presets';
import { formatSeconds } from './seconds-text';

const maxNoiseSeconds = 30;
const hasAudio = ({ length }: AudioDocument) => length > 0;

/** Commands that capture the noise print or learn the sound model of a file, for restoration effects. */
export const restorationCommands = [
  audioCommand({
    id: 'fx.captureNoisePrint',
    label: 'Capture Noise Print',
    enabled: hasAudio,
    run: captureNoisePrint,
  }),
  audioCommand({
    id: 'fx.learnSoundModel',
    label: 'Learn Sound Model',
    enabled: hasAudio,
    run: learnSoundModel,
  }),
];

async function captureNoisePrint(document: AudioDocument, app: App): Promise<void> {
  const { channels, sampleRate } = document.state;
  const { start, end, cut } = exampleRange(document, maxNoiseSeconds);
  app.setStatus('Capturing noise print...');
  try {
    const range = channels.map((channel) => channel.slice(start, end));
    const print = await measureNoisePrint(await loadDsp(), range, sampleRate);
    document.noisePrint = print;
    document.emit('change', { kind: 'noisePrint' });
    app.notify(`Noise print captured from ${formatSeconds(print.seconds)} s of audio.${cut}`);
  } catch (error) {
    app.notify(failureText(error, 'Could not capture a noise print.'), { error: true });
  }
  app.setStatus('');
}

async function learnSoundModel(document: AudioDocument, app: App): Promise<void> {
  const { state, channelMask } = document;
  const { start, end, cut } = exampleRange(document, maxExampleSeconds);
  const range = enabledChannels(state, channelMask).map((channel) => channel.slice(start, end));
  const values = lastValues(app.prefs, getEffect('soundRemover')!);
  try {
    const model = await nullIfCancelled(
      runWithProgress(
        'Learning Sound Model',
        (signal) => trainSoundModel(range, state.sampleRate, values, { signal }),
        { indeterminate: true },
      ),
    );
    if (!model) return;
    document.soundModel = model;
    document.emit('change', { kind: 'soundModel' });
    const { seconds, bases } = model;
    app.notify(
      `Sound model learned from ${formatSeconds(seconds)} s of audio (${bases.k} components).${cut}`,
    );
  } catch (error) {
    app.notify(failureText(error, 'Could not learn a sound model.'), { error: true });
  }
}

/** The edited range, truncated to a number of seconds, and a note if it was. */
function exampleRange(document: AudioDocument, seconds: number) {
  const [start, last] = document.editRange();
  const end = Math.min(last, start + Math.round(seconds * document.sampleRate));
  return { start, end, cut: end < last ? ` Only the first ${seconds} s were used.` : '' };
}
