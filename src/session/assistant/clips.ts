import { replaceClips } from '../edits/clips';
import { withChanges } from '../edits/with-changes';
import type { Clip, SessionState } from '../records';
import { defaultAssistantSettings } from './defaults';
import { restoreOriginal } from './original';
import { normalizeAssistantSettings } from './read';
import { type SettingPath, setSettingPath } from './setting-path';
import type { AudioType, SoundAssistantSettings } from './settings';
import { assistantRackSlots } from './steps';

/** A clip's settings. Its own gain and mute are their volume. */
export function clipAssistantSettings({ soundAssistant, gain, mute }: Clip): SoundAssistantSettings | null {
  return soundAssistant && { ...soundAssistant, volume: { level: gain, mute } };
}

/** What settings make of a clip. They take the place of its own effects. */
export function clipAssistantPatch(settings: SoundAssistantSettings): Partial<Clip> {
  const { level: gain, mute } = settings.volume;
  return { soundAssistant: settings, fx: assistantRackSlots(settings), gain, mute };
}

/** Says what clips are. Each begins with the defaults of its type, at the level that it has. */
export function assignAssistantType(
  state: SessionState,
  ids: Iterable<string>,
  type: AudioType,
): SessionState {
  return replaceClips(state, ids, (clip) => {
    if (clip.soundAssistant?.type === type) return clip;
    const volume = { level: clip.gain, mute: clip.mute };
    return { ...clearType(clip), ...clipAssistantPatch({ ...defaultAssistantSettings(type), volume }) };
  });
}

/** Changes one value in the settings of those clips that have the type. */
export function setAssistantValue(
  state: SessionState,
  ids: Iterable<string>,
  type: AudioType,
  path: SettingPath,
  value: unknown,
): SessionState {
  return updateAssistantSettings(state, ids, (settings) =>
    settings.type === type ? changeSetting(settings, path, value) : settings,
  );
}

/** The settings with another value. They are those of their preset no more, unless it is the volume. */
export function changeSetting(
  settings: SoundAssistantSettings,
  path: SettingPath,
  value: unknown,
): SoundAssistantSettings {
  let changed = setSettingPath(settings, path, value);
  // What holding the peaks down takes was found for the old target.
  if (path.join('.') === 'loudness.target') changed = setSettingPath(changed, ['loudness', 'makeUp'], 0);
  return path[0] === 'volume' ? changed : { ...changed, preset: '' };
}

/** Puts other settings in the place of those that clips have. */
export function updateAssistantSettings(
  state: SessionState,
  ids: Iterable<string>,
  change: (settings: SoundAssistantSettings, clip: Clip) => SoundAssistantSettings,
): SessionState {
  return replaceClips(state, ids, (clip) => {
    const settings = clipAssistantSettings(clip);
    const changed = settings && change(settings, clip);
    if (!changed || changed === settings) return clip;
    const next = normalizeAssistantSettings(changed)!;
    const { ducking } = next;
    const generated = settings.ducking?.generated;
    return withChanges(
      clip,
      clipAssistantPatch(ducking && generated ? { ...next, ducking: { ...ducking, generated } } : next),
    );
  });
}

/** Takes the type from clips, with all that it did to them. */
export function clearAssistantTypes(state: SessionState, ids: Iterable<string>): SessionState {
  return replaceClips(state, ids, (clip) => (clip.soundAssistant ? clearType(clip) : clip));
}

function clearType(clip: Clip): Clip {
  const { ducking } = clip.soundAssistant ?? {};
  const restored = restoreOriginal(clip);
  return {
    ...restored,
    soundAssistant: null,
    fx: [],
    volumeEnv: ducking?.generated ? [] : restored.volumeEnv,
  };
}
