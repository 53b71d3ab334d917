import type { Clip, ClipStretch, SessionState } from '../records';

export const stretchModes = [
  { id: 'off', label: 'Off' },
  { id: 'realtime', label: 'Realtime' },
  { id: 'rendered', label: 'Rendered' },
] as const;

/** The settings of a stretch without its source. */
export type StretchSettings = Omit<ClipStretch, 'sourceId'>;

export const minStretchRatio = 0.1;
export const maxStretchRatio = 10;
const maxSemitones = 24;

const noStretch: StretchSettings = { mode: 'off', ratio: 1, semitones: 0, formants: false };

export function clampStretchRatio(ratio: unknown): number {
  if (typeof ratio !== 'number' || !Number.isFinite(ratio)) return 1;
  return Math.min(maxStretchRatio, Math.max(minStretchRatio, ratio));
}

/** The stretch settings of a clip, limited to their ranges. Without a stretch, the mode is "off". */
export function stretchSettings({ stretch, sourceId }: Pick<Clip, 'stretch' | 'sourceId'>): ClipStretch {
  return { ...fitSettings(stretch ?? {}), sourceId: stretch?.sourceId ?? sourceId };
}

function fitSettings({ mode, ratio, semitones, formants }: Partial<StretchSettings>): StretchSettings {
  const pitch = Number.isFinite(semitones) ? Math.round(semitones!) : 0;
  return {
    mode: mode === 'realtime' || mode === 'rendered' ? mode : 'off',
    ratio: clampStretchRatio(ratio),
    semitones: Math.min(maxSemitones, Math.max(-maxSemitones, pitch)),
    formants: formants === true,
  };
}

/** Applies changes to settings. "off" resets all of them. */
export function patchStretch(settings: ClipStretch, patch: Partial<StretchSettings>): ClipStretch {
  const { sourceId } = settings;
  const fitted = fitSettings({ ...settings, ...patch });
  return { ...(fitted.mode === 'off' ? noStretch : fitted), sourceId };
}

/** Whether the settings change the audio. */
export function isStretchActive({ mode, ratio, semitones }: StretchSettings): boolean {
  return mode !== 'off' && (Math.abs(ratio - 1) > 1e-6 || semitones !== 0);
}

/** "150%" */
export function ratioText(ratio: number): string {
  return `${Math.round(ratio * 1000) / 10}%`;
}

/** The effective ratio of the new length to the original one. */
export function activeRatio(settings: StretchSettings): number {
  return isStretchActive(settings) ? settings.ratio : 1;
}

/** The range of the unstretched source that a clip plays. Not rounded. */
export function unstretchedSpan(clip: Clip): Pick<Clip, 'sourceId' | 'offset' | 'length'> {
  const settings = stretchSettings(clip);
  const ratio = activeRatio(settings);
  return { sourceId: settings.sourceId, offset: clip.offset / ratio, length: clip.length / ratio };
}

/** The id of the source for a stretched version of another one. Equal settings share it. */
export function derivedStretchKey(
  sourceId: string,
  { mode, ratio, semitones, formants }: StretchSettings,
): string {
  const quality = mode === 'rendered' ? 'hq' : 'rt';
  return `${sourceId}~x${clampStretchRatio(ratio).toFixed(6)}~p${semitones}~f${formants ? 1 : 0}~${quality}`;
}

/** The settings of the first selected clip. */
export function stretchSettingsOfSelection([clip]: readonly Clip[]): StretchSettings {
  return clip ? stretchSettings(clip) : noStretch;
}

/** The clips with an active stretch of a mode. Default: of any mode. */
export function stretchedClips({ clips }: Pick<SessionState, 'clips'>, mode?: ClipStretch['mode']): Clip[] {
  return clips.filter((clip) => {
    const settings = stretchSettings(clip);
    return isStretchActive(settings) && (!mode || settings.mode === mode);
  });
}
