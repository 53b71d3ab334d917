import { AudioDocument, activeAudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import { toggleInputMetering } from './input-metering';
import { askNewRecordingFile } from './new-recording';
import { runPreroll } from './preroll';
import { punchRange } from './punch-range';
import type { Recorder } from './recorder';

/** The shortest pre-roll of Punch and Roll, also if the setting is shorter or 0. */
const minPrerollSeconds = 2;

export function recordingCommands(recorder: Recorder): Command[] {
  return [
    {
      id: 'transport.record',
      label: ({ recording }) => (recording ? 'Stop Recording' : 'Record'),
      busy: () => recorder.active,
      run: (app) => stopOrStart(record, app, recorder),
    },
    {
      id: 'transport.punchRoll',
      label: 'Punch and Roll',
      enabled: (app) => activeAudioDocument(app) && !app.recording,
      run: (app) => stopOrStart(punchAndRoll, app, recorder),
    },
    {
      id: 'transport.meterInput',
      label: 'Meter Input Signal',
      checked: ({ inputMetering }) => inputMetering,
      run: toggleInputMetering,
    },
  ];
}

/**
 * Stops the recorder if it is active, else starts a recording. While the input is opening, does neither, so that a
 * double click doesn't cancel the recording.
 */
async function stopOrStart(
  start: (app: App, recorder: Recorder) => Promise<void>,
  app: App,
  recorder: Recorder,
) {
  if (!recorder.active) await start(app, recorder);
  else if (recorder.phase !== 'opening') await recorder.stop();
}

/** Records into the active file, over its selection or at its cursor. Without a file, records into a new one. */
async function record(app: App, recorder: Recorder): Promise<void> {
  const document = app.active ? activeAudioDocument(app) : await createFile(app);
  if (!document) return;
  const replace = punchRange(document, app.playhead);
  const preroll = createPreroll(app, document, replace?.start ?? 0, app.prefs.get('prerollSeconds'));
  await recorder.start({ document, replace, preroll });
}

/** Plays up to the selection or the playhead, then overwrites the audio from there. */
async function punchAndRoll(app: App, recorder: Recorder): Promise<void> {
  const document = activeAudioDocument(app);
  if (!document) return;
  const fromPlayhead = { start: Math.round(app.playhead), end: Number.POSITIVE_INFINITY };
  const replace = punchRange(document, app.playhead) ?? fromPlayhead;
  if (app.engine.playing) app.stop();
  document.setCursor(replace.start);
  const seconds = Math.max(minPrerollSeconds, app.prefs.get('prerollSeconds'));
  const preroll = createPreroll(app, document, replace.start, seconds);
  await recorder.start({ document, replace, preroll });
}

/** Returns undefined if there is nothing to play before the frame. */
function createPreroll(app: App, document: AudioDocument, frame: number, seconds: number) {
  if (frame === 0 || seconds <= 0) return undefined;
  return (signal: AbortSignal) => runPreroll(app, document, frame, seconds, signal);
}

async function createFile(app: App): Promise<AudioDocument | null> {
  const file = await askNewRecordingFile(app);
  return file && app.addDocument(AudioDocument.blank(file));
}
