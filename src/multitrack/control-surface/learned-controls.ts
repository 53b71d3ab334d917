import { type MidiEvent, midiMappingKey } from './midi-message';
import type { SurfaceAction } from './surface-action';

/** Maps the key of a control to the id of an action. Each action has at most one control. */
export type ControlMappings = Readonly<Record<string, string>>;

/** The actions that can be learned. An id with the prefix "cmd:" runs a command. */
export const learnActions: readonly (readonly [id: string, label: string])[] = [
  ['track.volume', 'Selected Track Volume'],
  ['track.pan', 'Selected Track Pan'],
  ['master.volume', 'Master Volume'],
  ['cmd:transport.toggle', 'Play/Stop'],
  ['cmd:transport.play', 'Play'],
  ['cmd:transport.stop', 'Stop'],
  ['cmd:transport.record', 'Record'],
  ['cmd:transport.loop', 'Loop Playback'],
  ['cmd:transport.rewind', 'Rewind'],
  ['cmd:transport.forward', 'Fast Forward'],
  ['cmd:transport.toStart', 'Move Playhead to Beginning'],
  ['cmd:marker.add', 'Add Cue Marker'],
  ['cmd:marker.previous', 'Previous Marker'],
  ['cmd:marker.next', 'Next Marker'],
  ['cmd:edit.undo', 'Undo'],
  ['cmd:edit.redo', 'Redo'],
  ['cmd:mt.selectPreviousTrack', 'Select Previous Track'],
  ['cmd:mt.selectNextTrack', 'Select Next Track'],
];

/**
 * Converts a message to an action by the learned mappings. `lastValues` stores the last value of each controller: a
 * command runs when its controller rises above the middle, not for every message.
 */
export function decodeLearnedMessage(
  event: MidiEvent,
  mappings: ControlMappings,
  lastValues: Map<string, number>,
): SurfaceAction | null {
  const key = midiMappingKey(event);
  const before = lastValues.get(key) ?? 0;
  if (event.kind === 'cc') lastValues.set(key, event.value);
  const action = mappings[key];
  const { kind, value } = event;
  if (action?.startsWith('cmd:')) {
    const pressed = kind === 'noteon' || (kind === 'cc' && value >= 0.5 && before < 0.5);
    return pressed ? { kind: 'command', id: action.slice(4) } : null;
  }
  if (action === 'master.volume') return { kind: 'master', value };
  if (action === 'track.volume') return { kind: 'selectedVolume', value };
  return action === 'track.pan' ? { kind: 'selectedPan', value } : null;
}

/** Maps a control to an action. Removes the previous mappings of both. */
export function mapControl(mappings: ControlMappings, key: string, action: string): ControlMappings {
  const { [key]: _, ...others } = unmapAction(mappings, action);
  return { ...others, [key]: action };
}

export function unmapAction(mappings: ControlMappings, action: string): ControlMappings {
  return Object.fromEntries(Object.entries(mappings).filter(([, mapped]) => mapped !== action));
}

/** Returns the key of the control for an action. */
export function mappedControl(mappings: ControlMappings, action: string): string | undefined {
  return Object.keys(mappings).find((key) => mappings[key] === action);
}
