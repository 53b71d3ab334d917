import type { App } from '../core/app';

/** Redraws all time displays when the tempo or time signature of the active document changes. */
export function syncTempo(app: App): void {
  const readBeat = () => {
    const { tempo, beatsPerBar, beatNote } = app.timeOptions();
    return [tempo, beatsPerBar, beatNote].join();
  };
  let lastBeat = readBeat();
  const update = () => {
    const beat = readBeat();
    if (beat === lastBeat) return;
    lastBeat = beat;
    app.emit('prefs', 'tempo');
  };
  app.on('active', update);
  app.on('doc-change', (_, { kind }) => {
    if (kind === 'history') update();
  });
}
