import { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { insertOptions } from '../session/insert-options';
import { resyncDocumentSources } from '../session/mirrors';

/** Keeps sessions in step with what happens elsewhere: the audio files that they play, and the settings. */
export function followApp(app: App): void {
  app.on('doc-change', (document, { kind }) => {
    if (document instanceof AudioDocument && (kind === 'edit' || kind === 'history')) {
      resyncDocumentSources(app, document);
    }
  });
  const readOptions = () => {
    const { prefs } = app;
    insertOptions.randomColor = prefs.get('randomTrackColor');
    insertOptions.avoidOverlap = prefs.get('avoidOverlap');
    insertOptions.sameTrack = prefs.get('insertMultiple') === 'same';
  };
  readOptions();
  app.on('prefs', readOptions);
  rememberTools(app);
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
    else if (!app.toolAvailable(app.tool)) app.setTool(document.kind === 'session' ? 'move' : 'time');
  });
}
