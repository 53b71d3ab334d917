import { newId } from '../core/documents/new-id';
import { clampedNumber, isRecord } from '../core/setting-validators';
import { withChanges } from './edits/with-changes';
import { readTrack } from './read-records';
import { createSessionState, type NewSession, type SessionState, type Track } from './records';

/**
 * A template for new sessions. The output of a track is the id of a bus in the template or, in built-in templates, its
 * name. Each session gets new ids.
 */
export interface SessionTemplate {
  readonly id: string;
  readonly label: string;
  /** Absent: the default tracks. */
  readonly tracks?: readonly Partial<Track>[];
  readonly master?: Partial<Track>;
  readonly tempo?: number;
  readonly beatsPerBar?: number;
}

export const builtInTemplates: readonly SessionTemplate[] = [
  { id: 'none', label: 'None' },
  {
    id: 'podcast',
    label: 'Podcast',
    tracks: [
      { name: 'Host', channels: 1, output: 'Voices' },
      { name: 'Guest', channels: 1, output: 'Voices' },
      { name: 'Music' },
      { name: 'Sound Effects' },
      { name: 'Voices', type: 'bus' },
    ],
  },
  {
    id: 'voiceover',
    label: 'Voice Over',
    tracks: [{ name: 'Voice', channels: 1 }, { name: 'Music' }, { name: 'Effects' }],
  },
  {
    id: 'music',
    label: 'Music (8 Tracks)',
    tracks: Array.from({ length: 8 }, (_, index) => ({ name: `Track ${index + 1}` })),
  },
];

const masterFields = ['volume', 'pan', 'fx', 'fxPower', 'fxIn', 'fxOut', 'fxMix', 'invert'] as const;

const templateFields = [
  ...masterFields,
  ...([
    'id',
    'output',
    'type',
    'name',
    'color',
    'channels',
    'mute',
    'solo',
    'input',
    'mode',
    'height',
    'minimized',
  ] as const),
];

/** Makes a template of the tracks and the mix of a session, without clips, markers, sends and automation. */
export function templateFromSession(state: SessionState, label: string): SessionTemplate {
  const { tracks, master, tempo, beatsPerBar } = state;
  return {
    id: `user-${Date.now().toString(36)}`,
    label,
    tracks: tracks.map((track) => pick(track, templateFields)),
    master: pick(master, masterFields),
    tempo,
    beatsPerBar,
  };
}

export function sessionStateFromTemplate(
  { tracks, master, tempo, beatsPerBar }: SessionTemplate,
  options: NewSession,
): SessionState {
  const state = createSessionState({ ...options, template: tracks && withNewIds(tracks) });
  return withChanges(state, {
    master: withChanges(state.master, master ?? {}),
    tempo: tempo || state.tempo,
    beatsPerBar: beatsPerBar || state.beatsPerBar,
  });
}

/** Gives tracks new ids, so that each session has its own. */
function withNewIds(tracks: readonly Partial<Track>[]): Partial<Track>[] {
  const ids = tracks.map(() => newId('t'));
  return tracks.map((track, index) => {
    const target = tracks.findIndex(({ id }) => id !== undefined && id === track.output);
    return { ...track, id: ids[index], output: ids[target] ?? track.output };
  });
}

/** Reads templates from the settings and skips invalid ones. */
export function readTemplates(stored: readonly object[]): SessionTemplate[] {
  return stored.flatMap((template): SessionTemplate[] => {
    if (!isRecord(template) || typeof template.id !== 'string' || typeof template.label !== 'string')
      return [];
    const { id, label, tracks, master, tempo, beatsPerBar } = template;
    const read = Array.isArray(tracks) ? tracks.flatMap((track) => readTrack(track) ?? []) : [];
    const mix = readTrack({ ...(isRecord(master) && master), type: 'master' });
    return [
      {
        id,
        label,
        tracks: read.filter(({ type }) => type !== 'master').map((track) => pick(track, templateFields)),
        master: mix ? pick(mix, masterFields) : {},
        tempo: clampedNumber(20, 400)(tempo),
        beatsPerBar: Math.round(clampedNumber(1, 16)(beatsPerBar) ?? 4),
      },
    ];
  });
}

function pick<Field extends keyof Track>(track: Track, fields: readonly Field[]): Pick<Track, Field> {
  return Object.fromEntries(fields.map((field) => [field, track[field]])) as Pick<Track, Field>;
}
