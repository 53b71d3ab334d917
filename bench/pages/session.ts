import { SampleChannel } from '../../src/audio/samples';
import { App } from '../../src/core/app';
import { Prefs } from '../../src/core/prefs';
import { AudioEngine } from '../../src/engine/engine';
import { bestOf } from '../run';

/** Milliseconds of script. */
export interface SessionTimes {
  scroll: number;
  zoom: number;
  drag: number;
  select: number;
  edit: number;
  graph: number;
  fader: number;
}

const rate = 48000;
const [tracks, clipsPerTrack] = [64, 78];

/** Measures scrolling, zooming and editing in a session of 64 tracks with 5,000 clips, in a window of 1440 by 900. */
export async function run(): Promise<SessionTimes> {
  document.documentElement.dataset.themeResolved = 'dark';
  await import('../../src/styles/base.css');
  const { registerCore } = await import('../../src/core/registration');
  const { registerEditor } = await import('../../src/waveform/registration');
  const { registerMultitrack } = await import('../../src/multitrack/registration');
  const { SessionDocument } = await import('../../src/session/document');
  const { createClip } = await import('../../src/session/records');
  const { moveClips } = await import('../../src/session/edits/clips');
  const app = new App(new AudioEngine(), new Prefs(null));
  registerCore(app);
  registerEditor(app);
  registerMultitrack(app);
  await app.multitrack!.prepare();
  const panel = await app.panels.get('editor')!.create(app);
  Object.assign(panel.el.style, { position: 'fixed', width: '1440px', height: '900px' });
  document.body.append(panel.el);
  panel.show?.();

  const session = new SessionDocument({ tracks });
  const sources = Array.from({ length: 20 }, (_, pitch) => {
    const samples = new Float32Array(60 * rate).map(
      (_, i) => Math.sin(i * 0.003 * (pitch + 1)) * Math.sin(i / 9e4),
    );
    const channel = SampleChannel.fromSamples(samples);
    return session.addSource({ name: `Source ${pitch}`, channels: [channel, channel] });
  });
  const clips = session.state.tracks.flatMap(({ id: trackId }, t) =>
    Array.from({ length: clipsPerTrack }, (_, i) =>
      createClip({
        trackId,
        sourceId: sources[(t + i) % sources.length],
        name: `Clip ${i}`,
        start: i * 10 * rate + t * 4000,
        offset: ((i * 7) % 40) * rate,
        length: 9.5 * rate,
      }),
    ),
  );
  session.history.amend({ ...session.state, clips });
  app.addDocument(session);
  session.setAmp(0.3);
  const view = app.currentView!;
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  for (let i = 0; i < 30; i++) await frame();

  const drawn = (count: number, change: (round: number) => void) => {
    let round = 0;
    return bestOf(count, () => {
      change(round++);
      view.frame();
    });
  };
  const span = 300 * rate;
  session.setView(0, span);
  view.frame();
  const scroll = drawn(30, (round) => session.setView(round * rate, round * rate + span));
  const zoom = drawn(30, (round) => session.setView(0, span * 1.02 ** round));
  session.setView(0, span);
  view.frame();
  const { state } = session;
  const ids = [clips[10].id];
  const drag = drawn(30, (round) => session.preview(moveClips(state, ids, round * 4800, 1)));
  session.preview(null);
  const select = drawn(30, (round) => session.selectClips([clips[round].id]));
  const edit = bestOf(30, () => moveClips(state, ids, 4800));
  let moves = 0;
  const graph = bestOf(30, () => {
    session.apply('Move Clip', moveClips(session.state, ids, ++moves));
    app.syncGraph();
  });
  const track = session.state.tracks[3].id;
  const fader = bestOf(30, () => {
    session.changeTrack('Track Volume', track, { volume: -(++moves % 40) });
    app.syncGraph();
  });
  return { scroll, zoom, drag, select, edit, graph, fader };
}
