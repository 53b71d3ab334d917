import type { App } from '../core/app';

/** Has all that shows times draw them anew when the tempo in front is another one. */
export function followTempo(app: App): void {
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
