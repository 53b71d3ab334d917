import { AudioDocument, activeAudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import { toggleInputMetering } from './input-metering';
import { askNewRecordingFile } from './new-recording';
import { passageToReplace } from './passage-to-replace';
import { runPreroll } from './preroll';
import type { Recorder } from './recorder';

/** A punch and roll is made to come in on playback, so it always plays at least so much of it. */
const minRollSeconds = 2;

export function recordingCommands(recorder: Recorder): Command[] {
  return [
    {
      id: 'transport.record',
      label: ({ recording }) => (recording ? 'Stop Recording' : 'Record'),
      busy: () => recorder.active,
      run: (app) => endOr(record, app, recorder),
    },
    {
      id: 'transport.punchRoll',
      label: 'Punch and Roll',
      enabled: (app) => activeAudioDocument(app) && !app.recording,
      run: (app) => endOr(punchAndRoll, app, recorder),
    },
    {
      id: 'transport.meterInput',
      label: 'Meter Input Signal',
      checked: ({ inputMetering }) => inputMetering,
      run: toggleInputMetering,
    },
  ];
}

/** Ends what the recorder is doing, or begins. A hasty second press, while the input still opens, does neither. */
async function endOr(begin: (app: App, recorder: Recorder) => Promise<void>, app: App, recorder: Recorder) {
  if (!recorder.active) await begin(app, recorder);
  else if (recorder.phase !== 'opening') await recorder.stop();
}

/** Records into the active file, over its selection or at its cursor; without a file, into a new one. */
async function record(app: App, recorder: Recorder): Promise<void> {
  const document = app.active ? activeAudioDocument(app) : await createFile(app);
  if (!document) return;
  const replace = passageToReplace(document, app.playhead);
  const preroll = prerollTo(app, document, replace?.start ?? 0, app.prefs.get('prerollSeconds'));
  await recorder.start({ document, replace, preroll });
}

/** Plays up to the selection or the playhead and records from there on, over what is there. */
async function punchAndRoll(app: App, recorder: Recorder): Promise<void> {
  const document = activeAudioDocument(app);
  if (!document) return;
  const fromPlayhead = { start: Math.round(app.playhead), end: Number.POSITIVE_INFINITY };
  const replace = passageToReplace(document, app.playhead) ?? fromPlayhead;
  if (app.engine.playing) app.stop();
  document.setCursor(replace.start);
  const seconds = Math.max(minRollSeconds, app.prefs.get('prerollSeconds'));
  const preroll = prerollTo(app, document, replace.start, seconds);
  await recorder.start({ document, replace, preroll });
}

/** Undefined when there is nothing to play. */
function prerollTo(app: App, document: AudioDocument, frame: number, seconds: number) {
  if (frame === 0 || seconds <= 0) return undefined;
  return (signal: AbortSignal) => runPreroll(app, document, frame, seconds, signal);
}

async function createFile(app: App): Promise<AudioDocument | null> {
  const file = await askNewRecordingFile(app);
  return file && app.addDocument(AudioDocument.blank(file));
}
