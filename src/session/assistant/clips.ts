import { replaceClips } from '../edits/clips';
import { withChanges } from '../edits/with-changes';
import type { Clip, SessionState } from '../records';
import { defaultAssistantSettings } from './defaults';
import { restoreOriginal } from './original';
import { normalizeAssistantSettings } from './read';
import { type SettingPath, setSettingPath } from './setting-path';
import type { AudioType, SoundAssistantSettings } from './settings';
import { assistantRackSlots } from './steps';

/** The assistant settings of a clip, with its gain and mute as their volume. */
export function clipAssistantSettings({ soundAssistant, gain, mute }: Clip): SoundAssistantSettings | null {
  return soundAssistant && { ...soundAssistant, volume: { level: gain, mute } };
}

/** The changes of a clip by assistant settings. They replace its effects. */
export function clipAssistantPatch(settings: SoundAssistantSettings): Partial<Clip> {
  const { level: gain, mute } = settings.volume;
  return { soundAssistant: settings, fx: assistantRackSlots(settings), gain, mute };
}

/** Assigns an audio type to clips, with its default settings. Gain and mute stay. */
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

/** Changes a value in the settings of all listed clips with that type. */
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

/** Changes a value in settings. Except for the volume, this clears the name of the preset. */
export function changeSetting(
  settings: SoundAssistantSettings,
  path: SettingPath,
  value: unknown,
): SoundAssistantSettings {
  let changed = setSettingPath(settings, path, value);
  // The make-up gain was computed for the old target.
  if (path.join('.') === 'loudness.target') changed = setSettingPath(changed, ['loudness', 'makeUp'], 0);
  return path[0] === 'volume' ? changed : { ...changed, preset: '' };
}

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

/** Removes the type of clips, and all changes by the assistant. */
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
