/*
 * Imports a headerless file as PCM audio. A dialog asks for the sample format and shows the
 * resulting duration as the fields change. The confirmed format determines how the file is decoded
 * into channels, which then become a new document. Cancelling at any point before that leaves the
 * app without a new document.
 */
import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { stripExtension } from '../core/file-names';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { buildFields, buildSelect } from '../core/ui/form';
import { buildNumberField } from '../core/ui/number-field';
import { runFileTask } from './file-task';
import {
  hasByteOrder,
  normalizeRawFormat,
  type RawFormat,
  rawBitDepth,
  rawFrameCount,
  rawLayout,
  rawSampleRates,
  rawSampleTypes,
} from './formats/raw-pcm';
import { pickLocalFiles } from './pick-files';
import './import-raw.css';

/** Opens a file without a header as PCM, in the sample format that the user enters. */
export async function importRawData(app: App): Promise<void> {
  const [file] = await pickLocalFiles({ accept: '*/*', multiple: false });
  // Without a picked file, `format` is undefined too, so the check below covers both cases.
  const format = file && (await askRawFormat(app, file));
  if (!format) return;
  // Loads the decoder only once there is a file and a confirmed format.
  const { decodePcmFile } = await import('./decode/threads');
  const channels = await runFileTask(
    `Importing ${file.name}`,
    (onProgress, signal) => decodePcmFile(file, rawLayout(file.size, format), { onProgress, signal }),
    { detail: 'Reading the file...' },
  );
  if (!channels) return;
  const document = new AudioDocument({
    name: app.uniqueName(stripExtension(file.name), '.wav'),
    sampleRate: format.rate,
    channels,
    info: { bitDepth: rawBitDepth(format), format: 'wav' },
    source: { type: 'local' },
  });
  app.addDocument(document);
}

/** Asks for the sample format, with the last one preselected. Null: cancelled. */
async function askRawFormat(app: App, file: File): Promise<RawFormat | null> {
  const last = normalizeRawFormat(app.prefs.get('importRaw'));
  const rate = buildSelect(
    rawSampleRates.map((hz) => [hz, `${hz} Hz`]),
    last.rate,
  );
  const channels = buildNumberField({ min: 1, max: 8, value: last.channels });
  const encoding = buildSelect(
    rawSampleTypes.map(({ id, label }) => [id, label]),
    last.encoding,
  );
  const order = buildSelect(
    [
      ['le', 'Little-endian'],
      ['be', 'Big-endian'],
    ],
    last.order,
  );
  const offset = buildNumberField({ min: 0, value: last.offset });
  const summary = buildElement('output');

  // Reads the controls anew at each call, so the summary, the check on submit and the result all
  // follow the current input. Stored preferences and form values pass through the same
  // normalization.
  const chosen = () =>
    normalizeRawFormat({
      rate: rate.value,
      channels: channels.valueAsNumber,
      encoding: encoding.value,
      order: order.value,
      offset: offset.valueAsNumber,
    });
  // Input events bubble up from the fields to the form element, so one handler there serves them
  // all.
  const update = () => {
    const format = chosen();
    const duration = app.formatLength(rawFrameCount(file.size, format), format.rate);
    order.disabled = !hasByteOrder(format);
    summary.textContent = `${file.name}: ${file.size.toLocaleString('en-US')} bytes, about ${duration} of audio.`;
  };
  // Fills in the summary and the state of the byte order field before the first input event.
  update();

  const confirmed = await showDialog({
    title: 'Import Raw Data',
    body: buildElement(
      'div.form.import-raw',
      { oninput: update },
      buildFields(
        ['Sample Rate:', rate],
        ['Channels:', channels],
        ['Sample Type:', encoding],
        ['Byte Order:', order],
        ['Start Byte Offset:', offset],
      ),
      summary,
    ),
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Import', value: true, primary: true },
    ],
    // The settings are stored before the check, so even a rejected choice is preselected next
    // time. A format can leave no complete frame: 16-bit stereo, for example, needs 4 bytes for
    // one.
    onSubmit() {
      app.prefs.set('importRaw', chosen());
      if (rawFrameCount(file.size, chosen()) > 0) return true;
      app.notify('The file has no complete sample frames with those settings.', { error: true });
      return false;
    },
  });
  // The dialog only yields true or null, so the format comes from the controls, which outlive it.
  return confirmed ? chosen() : null;
}
