import type { Clip, ClipStretch, SessionState } from '../records';

export const stretchModes = [
  { id: 'off', label: 'Off' },
  { id: 'realtime', label: 'Realtime' },
  { id: 'rendered', label: 'Rendered' },
] as const;

/** What a stretch does to audio, whatever the audio. */
export type StretchSettings = Omit<ClipStretch, 'sourceId'>;

export const minStretchRatio = 0.1;
export const maxStretchRatio = 10;
const mostSemitones = 24;

const noStretch: StretchSettings = { mode: 'off', ratio: 1, semitones: 0, formants: false };

export function clampStretchRatio(ratio: unknown): number {
  if (typeof ratio !== 'number' || !Number.isFinite(ratio)) return 1;
  return Math.min(maxStretchRatio, Math.max(minStretchRatio, ratio));
}

/** A clip's stretch with every field within its range. A clip without one has the mode "off". */
export function stretchSettings({ stretch, sourceId }: Pick<Clip, 'stretch' | 'sourceId'>): ClipStretch {
  return { ...fitSettings(stretch ?? {}), sourceId: stretch?.sourceId ?? sourceId };
}

function fitSettings({ mode, ratio, semitones, formants }: Partial<StretchSettings>): StretchSettings {
  const pitch = Number.isFinite(semitones) ? Math.round(semitones!) : 0;
  return {
    mode: mode === 'realtime' || mode === 'rendered' ? mode : 'off',
    ratio: clampStretchRatio(ratio),
    semitones: Math.min(mostSemitones, Math.max(-mostSemitones, pitch)),
    formants: formants === true,
  };
}

/** The settings with a change over them. "Off" leaves nothing of them. */
export function patchStretch(settings: ClipStretch, patch: Partial<StretchSettings>): ClipStretch {
  const { sourceId } = settings;
  const fitted = fitSettings({ ...settings, ...patch });
  return { ...(fitted.mode === 'off' ? noStretch : fitted), sourceId };
}

/** Whether the clip has to play anything but its own source. */
export function isStretchActive({ mode, ratio, semitones }: StretchSettings): boolean {
  return mode !== 'off' && (Math.abs(ratio - 1) > 1e-6 || semitones !== 0);
}

/** "150%" */
export function ratioText(ratio: number): string {
  return `${Math.round(ratio * 1000) / 10}%`;
}

/** How much longer the clip is than what it was made from. */
export function activeRatio(settings: StretchSettings): number {
  return isStretchActive(settings) ? settings.ratio : 1;
}

/** What a clip plays of its unstretched source. Not rounded. */
export function unstretchedSpan(clip: Clip): Pick<Clip, 'sourceId' | 'offset' | 'length'> {
  const settings = stretchSettings(clip);
  const ratio = activeRatio(settings);
  return { sourceId: settings.sourceId, offset: clip.offset / ratio, length: clip.length / ratio };
}

/** The id of the source that holds this stretch of another one. Equal stretches share it. */
export function derivedStretchKey(
  sourceId: string,
  { mode, ratio, semitones, formants }: StretchSettings,
): string {
  const quality = mode === 'rendered' ? 'hq' : 'rt';
  return `${sourceId}~x${clampStretchRatio(ratio).toFixed(6)}~p${semitones}~f${formants ? 1 : 0}~${quality}`;
}

/** Those of the first clip. */
export function stretchSettingsOfSelection([clip]: readonly Clip[]): StretchSettings {
  return clip ? stretchSettings(clip) : noStretch;
}

/** The clips whose stretch can be heard, of one mode or of both. */
export function stretchedClips({ clips }: Pick<SessionState, 'clips'>, mode?: ClipStretch['mode']): Clip[] {
  return clips.filter((clip) => {
    const settings = stretchSettings(clip);
    return isStretchActive(settings) && (!mode || settings.mode === mode);
  });
}
