import { AudioDocument, openAudioDocuments } from '../audio/audio-document';
import type { App } from '../core/app';
import { isSession } from '../core/session';
import type { SessionDocument } from '../session/document';
import { insertOptions } from '../session/insert-options';
import { resyncDocumentSources, resyncSession } from '../session-work/media/mirrors';
import { dropUnsavedEdits, followSavedFile, relinkMedia } from '../session-work/media/own-media';
import { meterZones } from './tracks/meter-zones';

/** Keeps sessions in step with what happens elsewhere: the audio files that they play, and the settings. */
export function followApp(app: App): void {
  app.on('doc-change', (document, { kind }) => {
    if (!(document instanceof AudioDocument)) return;
    if (kind === 'edit' || kind === 'history') resyncDocumentSources(app, document);
    if (kind === 'saved') followSavedFile(app, document);
  });
  const known = new WeakSet<SessionDocument>();
  let files: readonly AudioDocument[] = [];
  app.on('documents', () => {
    const closed = files.filter((file) => !app.documents.includes(file));
    files = openAudioDocuments(app);
    for (const file of closed) dropUnsavedEdits(app, file);
    for (const session of app.documents.filter(isSession)) {
      if (!known.has(session)) resyncSession(app, session);
      relinkMedia(app, session);
      known.add(session);
    }
  });
  const readOptions = () => {
    const { prefs } = app;
    meterZones.caution = Math.min(0, prefs.get('meterCaution'));
    meterZones.warning = Math.max(meterZones.caution, prefs.get('meterWarning'));
    insertOptions.randomColor = prefs.get('randomTrackColor');
    insertOptions.avoidOverlap = prefs.get('avoidOverlap');
    insertOptions.sameTrack = prefs.get('insertMultiple') === 'same';
  };
  readOptions();
  app.on('prefs', readOptions);
  rememberTools(app);
  followTempo(app);
}

/** Has all that shows times draw them anew when the tempo in front is another one. */
function followTempo(app: App): void {
  const readBeat = () => {
    const { tempo, beatsPerBar, beatNote } = app.timeOptions();
    return [tempo, beatsPerBar, beatNote].join();
  };
  let shown = readBeat();
  const follow = () => {
    const beat = readBeat();
    if (beat === shown) return;
    shown = beat;
    app.emit('prefs', 'tempo');
  };
  app.on('active', follow);
  app.on('doc-change', (_, { kind }) => {
    if (kind === 'history') follow();
  });
}

/** Each kind of document has its own tool, which comes back with it. */
function rememberTools(app: App): void {
  const tools = new Map([
    ['session', 'move'],
    ['audio', 'time'],
  ]);
  app.on('tool', (tool) => {
    if (app.active) tools.set(app.active.kind, tool);
  });
  app.on('active', (document) => {
    if (!document) return;
    const wanted = tools.get(document.kind);
    if (wanted && wanted !== app.tool && app.toolAvailable(wanted)) app.setTool(wanted);
    else if (!app.toolAvailable(app.tool)) app.setTool(isSession(document) ? 'move' : 'time');
  });
}
