import type { App } from '../../core/app';
import { clamp } from '../../core/numbers';
import { pluralize } from '../../core/pluralize';
import { buildPropertySection } from '../../panels/property-sections';
import { gainLimits } from '../../session/clip-sound';
import type { SessionDocument } from '../../session/document';
import { defaultFadeLength, setClipFade } from '../../session/edits/fades';
import { clipsSpan } from '../../session/queries';
import { type Clip, type ClipEdge, type ClipFade, fadeCurves, fadeFields } from '../../session/records';
import { isStretchActive, ratioText, stretchModes, stretchSettings } from '../../session/stretch/settings';
import { namedColors } from '../color-menu';
import { parseDb } from '../level-text';
import { checkRow, choiceRow, type PropertyRow, textRow } from './controls';

/** The properties of the selected clip or, for several clips, their number and range. */
export function clipSection(app: App, session: SessionDocument): HTMLElement | null {
  const clips = session.clipSelection;
  const time = (frames: number) => app.formatTime(frames, session.sampleRate);
  const formatLength = (frames: number) => app.formatLength(frames, session.sampleRate);
  if (clips.length > 1) {
    return buildPropertySection('Clips', [
      ['Selected', `${clips.length} clips`],
      ['Range', clipsSpan(clips).map(time).join(' to ')],
    ]);
  }
  if (clips.length === 0) return null;
  const [clip] = clips;
  const { id, name, color, gain, crossfade, loop, locked, mute } = clip;
  const change = (label: string, patch: Partial<Clip>) => session.changeClips(label, [id], patch);
  return buildPropertySection('Clip', [
    textRow(app, 'Name', name, (text) => {
      if (text.trim()) change('Rename Clip', { name: text.trim() });
    }),
    choiceRow('Color', [['', 'Track Color'], ...namedColors], color ?? '', (chosen) =>
      change('Clip Color', { color: chosen || null }),
    ),
    ['Source', sourceText(session, clip)],
    ['Start', time(clip.start)],
    ['Duration', formatLength(clip.length)],
    textRow(app, 'Gain (dB)', String(gain), (text) => {
      const typed = parseDb(text);
      if (Number.isFinite(typed)) change('Clip Gain', { gain: clamp(typed, gainLimits.min, gainLimits.max) });
    }),
    ...fadeRows(app, session, clip, 'in'),
    ...fadeRows(app, session, clip, 'out'),
    choiceRow(
      'Crossfade',
      [
        ['symmetric', 'Symmetrical'],
        ['asymmetric', 'Asymmetrical'],
      ],
      crossfade,
      (shape) => change('Crossfade Shape', { crossfade: shape }),
    ),
    ['Stretch', stretchText(clip)],
    ['Remix', remixText(clip, formatLength)],
    checkRow('', 'Loop', loop, () => app.commands.run('clip.loop', { id })),
    checkRow('', 'Lock in Time', locked, (on) => change(`${on ? 'Lock' : 'Unlock'} Clip`, { locked: on })),
    checkRow('', 'Mute', mute, (on) => change(`${on ? 'Mute' : 'Unmute'} Clip`, { mute: on })),
  ]);
}

function sourceText({ pool }: SessionDocument, { sourceId }: Clip): string {
  const source = pool.get(sourceId);
  return source ? `${source.name}${source.offline ? ' (offline)' : ''}` : 'Missing';
}

function stretchText(clip: Clip): string {
  const stretch = stretchSettings(clip);
  if (!isStretchActive(stretch)) return 'Off';
  const { mode, ratio, semitones } = stretch;
  const shift = semitones === 0 ? '' : `, ${semitones > 0 ? '+' : ''}${semitones} st`;
  const { label } = stretchModes.find(({ id }) => id === mode)!;
  return `${label}, ${ratioText(ratio)}${shift}`;
}

function remixText({ remix }: Clip, formatLength: (frames: number) => string): string {
  if (!remix) return 'Off';
  return `${pluralize(remix.segments.length, 'segment')}, target ${formatLength(remix.target)}`;
}

const fadeShapes = [
  [String(fadeCurves.linear), 'Linear'],
  [String(fadeCurves.log), 'Logarithmic'],
  [String(fadeCurves.cosine), 'Cosine'],
] as const;
const custom = 'custom';

/** Returns the menu value for the curve of a fade. Fade handles can create any curve; those below 0 have no name. */
function fadeShapeOf({ curve }: ClipFade): string {
  if (curve < 0) return custom;
  return String(curve > 0 && curve !== fadeCurves.cosine ? fadeCurves.log : curve);
}

function fadeRows(app: App, session: SessionDocument, clip: Clip, edge: ClipEdge): PropertyRow[] {
  const label = `Fade ${edge === 'in' ? 'In' : 'Out'}`;
  const { sampleRate } = session;
  const fade = clip[fadeFields[edge]];
  const change = (patch: Partial<ClipFade>) =>
    session.apply(label, setClipFade(session.state, [clip.id], edge, patch));
  const shape = fadeShapeOf(fade);
  return [
    textRow(app, label, app.formatLength(fade.length, sampleRate), (text) => {
      const length = app.parseLength(text, sampleRate);
      if (Number.isFinite(length)) change({ length });
    }),
    choiceRow(
      `${label} Shape`,
      shape === custom ? [...fadeShapes, [custom, 'Custom']] : fadeShapes,
      shape,
      (chosen) => {
        if (chosen === custom) return;
        change({ curve: Number(chosen), length: fade.length || defaultFadeLength(clip, sampleRate) });
      },
    ),
  ];
}
