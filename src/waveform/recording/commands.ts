import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { AudioDocument, activeAudioDocument } from '../audio-document';
import { toggleInputMetering } from './input-metering';
import { askNewRecordingFile } from './new-recording';
import { runPreroll } from './preroll';

/** A punch and roll is made to come in on playback, so it always plays at least so much of it. */
const shortestRollSeconds = 2;

export const recordingCommands: Command[] = [
  {
    id: 'transport.record',
    label: ({ recording }) => (recording ? 'Stop Recording' : 'Record'),
    shortcut: 'Shift+Space',
    busy: ({ recorder }) => recorder?.active,
    run: recordOrStop,
  },
  {
    id: 'transport.punchRoll',
    label: 'Punch and Roll',
    enabled: (app) => activeAudioDocument(app) && !app.recording,
    run: punchAndRoll,
  },
  {
    id: 'transport.meterInput',
    label: 'Meter Input Signal',
    checked: ({ inputMetering }) => inputMetering,
    run: toggleInputMetering,
  },
];

/** Records into the active file, over its selection or at its cursor; without a file, into a new one. */
async function recordOrStop(app: App): Promise<void> {
  const { recorder, active, prefs } = app;
  // A second press while the input opens is a hasty one: the recording is on its way.
  if (recorder!.phase === 'opening') return;
  if (recorder!.active) {
    await recorder!.stop();
    return;
  }
  const document = active ? activeAudioDocument(app) : await createFile(app);
  if (!document) return;
  const seconds = Number(prefs.get('prerollSeconds')) || 0;
  await recorder!.start({
    document,
    replace: document.selection,
    preroll: document.hasSelection ? prerollTo(app, document, document.selection.start, seconds) : undefined,
  });
}

/** Plays up to the selection or the playhead and records from there on, over what is there. */
async function punchAndRoll(app: App): Promise<void> {
  const { recorder, engine, playhead, prefs } = app;
  const document = activeAudioDocument(app);
  if (!document || recorder!.active) {
    if (recorder!.phase === 'preroll') await recorder!.stop();
    return;
  }
  const { selection, hasSelection } = document;
  const start = hasSelection ? selection.start : Math.round(playhead);
  const end = hasSelection ? selection.end : Number.POSITIVE_INFINITY;
  if (engine.playing) app.stop();
  document.setCursor(start);
  const seconds = Math.max(shortestRollSeconds, Number(prefs.get('prerollSeconds')) || 0);
  await recorder!.start({
    document,
    replace: { start, end },
    preroll: prerollTo(app, document, start, seconds),
  });
}

/** Nothing when there is nothing to play. */
function prerollTo(app: App, document: AudioDocument, frame: number, seconds: number) {
  if (frame === 0 || seconds <= 0) return undefined;
  return (signal: AbortSignal) => runPreroll(app, document, frame, seconds, signal);
}

async function createFile(app: App): Promise<AudioDocument | null> {
  const file = await askNewRecordingFile(app);
  return file && app.addDocument(AudioDocument.blank(file));
}
