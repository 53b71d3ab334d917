import type { App } from '../core/app';
import type { AppDocument, DocumentKind, PlaybackGraph } from '../core/documents/document';
import { getBeatSeconds } from '../core/ui/time-format';
import type { SessionDocument } from '../session/document';
import { buildSessionGraph } from '../session/graph/build';
import { silentVolume } from '../session/records';
import { sessionOverrides } from './commands/overrides';
import { sessionFileCommands } from './files/registration';
import { metronomeClicks } from './metronome-clicks';
import { MultitrackView } from './view/multitrack-view';

/** The view, playback graph, commands and tools of sessions. */
export const sessionKind: DocumentKind = {
  view: (app, document) => new MultitrackView(app, document as SessionDocument),
  graph: (app, document) => sessionGraph(app, document as SessionDocument),
  loopEnd: (app, document) => sessionLoopEnd(app, document as SessionDocument),
  commands: { ...sessionOverrides, ...sessionFileCommands },
  tools: ['move', 'razor', 'slip', 'time'],
};

function sessionGraph(app: App, session: SessionDocument): PlaybackGraph {
  const { state, pool, extent } = session;
  // A recording can continue past the end of the session, with the metronome.
  const metronomeEnd = app.recording ? Number.POSITIVE_INFINITY : extent;
  // Mute on the master only affects playback, not exports.
  const { master } = state;
  const overrides = master.mute
    ? new Map(session.overrides).set(master.id, { volume: silentVolume })
    : session.overrides;
  const panLaw = { mode: app.prefs.get('panLaw'), centerDb: app.prefs.get('panLawDb') };
  const metronome = metronomeClicks(app, session);
  return buildSessionGraph(state, pool, { overrides, panLaw, metronome, metronomeEnd });
}

/**
 * Returns the end of a loop over the whole session: the end of its content or, depending on a setting, of the last bar.
 */
export function sessionLoopEnd(
  app: App,
  { length, sampleRate, state }: AppDocument & Pick<SessionDocument, 'state'>,
): number {
  if (app.prefs.get('loopToLastClip') || length === 0) return length;
  const { tempo, beatsPerBar } = state;
  const bar = getBeatSeconds({ ...app.timeOptions(), tempo }) * beatsPerBar * sampleRate;
  return bar > 0 ? Math.ceil(length / bar - 1e-9) * bar : length;
}
