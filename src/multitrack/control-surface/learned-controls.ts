import { type MidiEvent, midiMappingKey } from './midi-message';
import type { SurfaceAction } from './surface-action';

/** From a control's key to an action's id. Each stands here at most once. */
export type ControlMappings = Readonly<Record<string, string>>;

/** What controls can be given to. An id that begins with "cmd:" runs the command behind it. */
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
 * What a message means to those who gave their controls to actions themselves. `lastValues` remembers where each
 * controller stood: a command runs when its controller rises through the middle, not at every step of the way.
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

/** Gives a control to an action. What the control did, and what did the action, is forgotten. */
export function mapControl(mappings: ControlMappings, key: string, action: string): ControlMappings {
  const { [key]: _, ...others } = unmapAction(mappings, action);
  return { ...others, [key]: action };
}

export function unmapAction(mappings: ControlMappings, action: string): ControlMappings {
  return Object.fromEntries(Object.entries(mappings).filter(([, mapped]) => mapped !== action));
}

/** The key of the control that does the action. */
export function mappedControl(mappings: ControlMappings, action: string): string | undefined {
  return Object.keys(mappings).find((key) => mappings[key] === action);
}
