import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import { activeSession } from '../../core/session';
import { scrollSwitch, switchCommand } from '../../core/setting-switch';
import type { SessionDocument } from '../../session/document';
import type { SessionState, Track } from '../../session/records';
import type { TrackSwitch } from '../../session/track-controls';
import type { MultitrackView } from '../view/multitrack-view';

const zoomedOutHeight = 120;
const leastFullHeight = 40;

type TrackTest = (track: Track) => boolean;

const isAudio: TrackTest = ({ type }) => type === 'audio';
const isNoMaster: TrackTest = ({ type }) => type !== 'master';

/** Commands on a session's tracks. They come with the multitrack editor. */
export const trackCommands: Command[] = [
  {
    id: 'view.toggleEditor',
    label: 'Toggle Waveform and Multitrack Editors',
    run: ({ active, commands }) =>
      commands.run(active?.kind === 'session' ? 'view.waveform' : 'view.multitrack'),
  },
  trackSwitch('mt.toggleMute', 'Mute Selected Track', 'mute', isNoMaster),
  trackSwitch('mt.toggleSolo', 'Solo Selected Track', 'solo', isNoMaster),
  trackSwitch('mt.toggleArm', 'Arm Selected Track for Recording', 'arm', isAudio),
  trackSwitch('mt.toggleMonitor', 'Monitor Input of Selected Track', 'monitor', isAudio),
  {
    id: 'mt.soloExclusive',
    label: 'Solo Selected Track Only',
    enabled: (app) => trackFor(app, isNoMaster),
    run(app) {
      const session = activeSession(app)!;
      const solo = ({ id }: Track) => id === session.selectedTrack;
      session.apply(
        'Solo',
        mapTracks(session.state, (track) => ({ ...track, solo: solo(track) })),
      );
    },
  },
  allTracksCommand('mt.toggleMuteAll', 'Mute All Tracks', 'Mute All', 'mute', isNoMaster),
  allTracksCommand('mt.toggleSoloAll', 'Solo All Tracks', 'Solo All', 'solo', isNoMaster),
  allTracksCommand('mt.toggleArmAll', 'Arm All Tracks for Recording', 'Record Arm All', 'arm', isAudio),
  allTracksCommand(
    'mt.toggleMonitorAll',
    'Monitor Input of All Tracks',
    'Monitor Input All',
    'monitor',
    isAudio,
  ),
  scrollSwitch('prefs.toggleScrollMulti', 'scrollMulti', 'Multitrack'),
  switchCommand('view.clipGainControls', 'Show Clip Gain Controls', 'clipGainControls'),
  {
    id: 'view.zoomSelectedClips',
    label: 'Zoom to Selected Clips',
    enabled: (app) => (activeSession(app)?.selectedClips.size ?? 0) > 0,
    run(app) {
      const session = activeSession(app)!;
      const clips = session.state.clips.filter(({ id }) => session.selectedClips.has(id));
      const start = Math.min(...clips.map((clip) => clip.start));
      const end = Math.max(...clips.map((clip) => clip.start + clip.length));
      const margin = (end - start) * 0.02;
      session.setView(start - margin, end + margin);
    },
  },
  trackHeightCommand('view.zoomInTrack', 'Zoom In Full (Selected Track)', ({ id }, view, session) => {
    const height = Math.round((view.height - 2) / (session.view.amp || 1));
    view.setTrackHeight(id, Math.max(leastFullHeight, height));
    requestAnimationFrame(() => view.revealTrack(id));
  }),
  trackHeightCommand('view.zoomOutTrack', 'Zoom Out Full (Selected Track)', ({ id }, view) =>
    view.setTrackHeight(id, zoomedOutHeight, { minimize: true }),
  ),
  {
    id: 'view.zoomOutAllTracks',
    label: 'Zoom Out Full (All Tracks)',
    enabled: (app) => activeSession(app) && sessionView(app),
    run(app) {
      const session = activeSession(app)!;
      const view = sessionView(app)!;
      session.setAmp(fittingZoom(session.state, view.height - 2));
      view.setScroll(0);
    },
  },
];

function mapTracks(state: SessionState, change: (track: Track) => Track): SessionState {
  return { ...state, tracks: state.tracks.map(change), master: change(state.master) };
}

/** The vertical zoom at which all visible tracks just fill the height. */
export function fittingZoom({ tracks, master }: SessionState, height: number): number {
  const shown = [...tracks, master].filter(({ hidden, minimized }) => !hidden && !minimized);
  const sum = shown.reduce((total, track) => total + track.height, 0);
  return sum > 0 && height > 0 ? Math.min(4, Math.max(0.3, height / sum)) : 1;
}

function sessionView({ currentView }: App): MultitrackView | null {
  return (currentView as MultitrackView | null | undefined) ?? null;
}

function trackFor(app: App, test: TrackTest): Track | undefined {
  const session = activeSession(app);
  const track = session?.trackSelection;
  return track && test(track) ? track : undefined;
}

function trackSwitch(id: string, label: string, property: TrackSwitch, test: TrackTest): Command {
  return {
    id,
    label,
    enabled: (app) => trackFor(app, test),
    checked: (app) => trackFor(app, test)?.[property],
    run(app) {
      const session = activeSession(app)!;
      const track = trackFor(app, test)!;
      if (session.controls) return session.controls.toggle(track.id, property);
      const toggle = (other: Track) =>
        other.id === track.id ? { ...other, [property]: !other[property] } : other;
      session.apply('Track', mapTracks(session.state, toggle));
    },
  };
}

/** Turns the property on everywhere, unless it already is: then off everywhere. */
function allTracksCommand(
  id: string,
  label: string,
  step: string,
  property: TrackSwitch,
  test: TrackTest,
): Command {
  return {
    id,
    label,
    enabled: activeSession,
    run(app) {
      const { state } = activeSession(app)!;
      const on = !state.tracks.filter(test).every((track) => track[property]);
      const change = (track: Track) => (test(track) ? { ...track, [property]: on } : track);
      activeSession(app)!.apply(`${step} ${on ? 'On' : 'Off'}`, mapTracks(state, change));
    },
  };
}

function trackHeightCommand(
  id: string,
  label: string,
  run: (track: Track, view: MultitrackView, session: SessionDocument) => void,
): Command {
  const track = (app: App) => {
    const session = activeSession(app);
    return session?.trackSelection;
  };
  return {
    id,
    label,
    enabled: (app) => track(app) && sessionView(app),
    run: (app) => run(track(app)!, sessionView(app)!, activeSession(app)!),
  };
}
