import type { AudioDocument } from '../../audio/audio-document';
import { applyLongEdit } from '../../audio/long-edit';
import { resampleChannels } from '../../audio/resample';
import { convertSampleType } from '../../audio/sample-type';
import type { App } from '../../core/app';
import { askSampleType } from '../dialogs/sample-type';

/**
 * Asks for a sample type and converts the whole file to it, as one undo step. The view and the cursor keep their times.
 */
export async function convertDocument(app: App, document: AudioDocument): Promise<void> {
  const choice = await askSampleType(app, document);
  if (!choice) return;
  if (app.engine.playing) app.stop();
  const { cursor, sampleRate } = document;
  const { rate, quality, filter } = choice;
  await applyLongEdit(
    document,
    'Convert Sample Type',
    (state, checkpoint) =>
      convertSampleType(
        { ...state, bitDepth: document.info.bitDepth },
        choice,
        (channels) => resampleChannels(channels, sampleRate, rate, checkpoint, { quality, filter }),
        checkpoint,
      ),
    {
      cursor: Math.round((cursor * rate) / sampleRate),
      selection: { start: 0, end: 0, channels: Array(choice.channels).fill(true) },
    },
  );
}
