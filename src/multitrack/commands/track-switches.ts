import type { Command } from '../../core/command';
import { updateTracks } from '../../session/edits/tracks';
import type { Track } from '../../session/records';
import type { TrackSwitch } from '../../session/track-controls';
import { sessionCommand } from './session-command';

type TrackTest = (track: Track) => boolean;

const isAudio: TrackTest = ({ type }) => type === 'audio';
const isNotMaster: TrackTest = ({ type }) => type !== 'master';

/** Commands for mute, solo, record arm and input monitoring, of the selected track or of all tracks. */
export const trackSwitches: Command[] = [
  trackSwitch('mt.toggleMute', 'Mute Selected Track', 'mute', isNotMaster),
  trackSwitch('mt.toggleSolo', 'Solo Selected Track', 'solo', isNotMaster),
  trackSwitch('mt.toggleArm', 'Arm Selected Track for Recording', 'arm', isAudio),
  trackSwitch('mt.toggleMonitor', 'Monitor Input of Selected Track', 'monitor', isAudio),
  sessionCommand({
    id: 'mt.soloExclusive',
    label: 'Solo Selected Track Only',
    enabled: ({ trackSelection }) => trackSelection && isNotMaster(trackSelection),
    run(session) {
      const soloed = ({ id }: Track) => id === session.selectedTrack;
      session.apply(
        'Solo',
        updateTracks(session.state, (track) => ({ solo: soloed(track) })),
      );
    },
  }),
  allTracksSwitch('mt.toggleMuteAll', 'Mute All Tracks', 'Mute All', 'mute', isNotMaster),
  allTracksSwitch('mt.toggleSoloAll', 'Solo All Tracks', 'Solo All', 'solo', isNotMaster),
  allTracksSwitch('mt.toggleArmAll', 'Arm All Tracks for Recording', 'Record Arm All', 'arm', isAudio),
  allTracksSwitch(
    'mt.toggleMonitorAll',
    'Monitor Input of All Tracks',
    'Monitor Input All',
    'monitor',
    isAudio,
  ),
];

function trackSwitch(id: string, label: string, property: TrackSwitch, test: TrackTest): Command {
  return sessionCommand({
    id,
    label,
    enabled: ({ trackSelection }) => trackSelection && test(trackSelection),
    checked: ({ trackSelection }) => trackSelection?.[property],
    run: (session) => session.controls.toggle(session.selectedTrack!, property),
  });
}

/** Sets the property of all tracks. If all have it, clears it. */
function allTracksSwitch(
  id: string,
  label: string,
  step: string,
  property: TrackSwitch,
  test: TrackTest,
): Command {
  return sessionCommand({
    id,
    label,
    run(session) {
      const { state } = session;
      const on = !state.tracks.filter(test).every((track) => track[property]);
      const change = (track: Track) => (test(track) ? { [property]: on } : {});
      session.apply(`${step} ${on ? 'On' : 'Off'}`, updateTracks(state, change));
    },
  });
}
