import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { isSession } from '../../core/session';
import { scrollModeCommand, switchCommand } from '../../core/setting-switch';
import type { SessionDocument } from '../../session/document';
import { allTracks, clipsSpan } from '../../session/queries';
import type { SessionState, Track } from '../../session/records';
import { zoomToRange } from '../../timeline/zoom';
import type { MultitrackView } from '../view/multitrack-view';
import { bindToSession, hasSelectedClips, sessionCommand, sessionView } from './session-command';

const zoomedOutHeight = 120;
const minFullHeight = 40;
const heightStep = 1.25;

/** Commands for the view of the session editor. */
export const sessionViewCommands: Command[] = [
  {
    id: 'view.toggleEditor',
    label: 'Toggle Waveform and Multitrack Editors',
    run: ({ active, commands }) => commands.run(isSession(active) ? 'view.waveform' : 'view.multitrack'),
  },
  scrollModeCommand('prefs.toggleScrollMulti', 'scrollMulti', 'Multitrack'),
  switchCommand('view.clipGainControls', 'Show Clip Gain Controls', 'clipGainControls'),
  switchCommand('view.clipVolumeEnvelopes', 'Show Clip Volume Envelopes', 'clipVolumeEnvelopes'),
  switchCommand('view.clipPanEnvelopes', 'Show Clip Pan Envelopes', 'clipPanEnvelopes'),
  switchCommand('mt.clipKeyframes', 'Enable Clip Keyframe Editing', 'clipVolumeEnvelopes'),
  sessionCommand({
    id: 'view.zoomSelectedClips',
    label: 'Zoom to Selected Clips',
    enabled: hasSelectedClips,
    run(session) {
      const [start, end] = clipsSpan(session.clipSelection);
      zoomToRange(session, { start, end });
    },
  }),
  trackHeightCommand('view.zoomInTrack', 'Zoom In Full (Selected Track)', ({ id }, view, session) => {
    const height = Math.round((view.height - 2) / (session.view.amp || 1));
    view.setTrackHeight(id, Math.max(minFullHeight, height));
    requestAnimationFrame(() => view.revealTrack(id));
  }),
  trackHeightCommand('view.zoomOutTrack', 'Zoom Out Full (Selected Track)', ({ id }, view) =>
    view.setTrackHeight(id, zoomedOutHeight, { minimize: true }),
  ),
  sessionCommand({
    id: 'view.zoomOutAllTracks',
    label: 'Zoom Out Full (All Tracks)',
    enabled: (_, app) => sessionView(app),
    run(session, app) {
      const view = sessionView(app)!;
      session.setAmp(fittingZoom(session.state, view.height - 2));
      view.setScroll(0);
    },
  }),
];

/** The session versions of the vertical zoom commands. */
export const sessionZoom: Record<string, Partial<Command>> = {
  'view.zoomInAmp': {
    label: 'Zoom In (Track Height)',
    ...bindToSession({ run: (session) => session.setAmp(session.view.amp * heightStep) }),
  },
  'view.zoomOutAmp': {
    label: 'Zoom Out (Track Height)',
    ...bindToSession({ run: (session) => session.setAmp(session.view.amp / heightStep) }),
  },
};

/** Returns the vertical zoom at which all visible tracks fit into a height. */
export function fittingZoom(state: SessionState, height: number): number {
  const visible = allTracks(state).filter(({ hidden, minimized }) => !hidden && !minimized);
  const sum = visible.reduce((total, track) => total + track.height, 0);
  return sum > 0 && height > 0 ? Math.min(4, Math.max(0.3, height / sum)) : 1;
}

function trackHeightCommand(
  id: string,
  label: string,
  run: (track: Track, view: MultitrackView, session: SessionDocument) => void,
): Command {
  return sessionCommand({
    id,
    label,
    enabled: ({ trackSelection }: SessionDocument, app: App) => trackSelection && sessionView(app),
    run: (session, app) => run(session.trackSelection!, sessionView(app)!, session),
  });
}
