import { audioTypes } from '../../session/assistant/choices';
import type { Clip } from '../../session/records';
import { isStretchActive, ratioText } from '../../session/stretch/settings';
import type { PreviewedClip } from './clip-waves';
import type { MultitrackView } from './multitrack-view';

/** The text after the name of a clip, for all settings that make it differ from its source. */
export function clipStatus(view: MultitrackView, clip: PreviewedClip): string {
  const parts: string[] = [];
  if (clip.loop) parts.push('loop');
  if (clip.locked) parts.push('locked');
  const stretch = stretchStatus(clip, Boolean(view.doc.pool.get(clip.sourceId)?.pending));
  if (stretch) parts.push(stretch);
  if (clip.remixPreview) parts.push(`remix to ${view.app.formatLength(clip.length, view.doc.sampleRate)}`);
  return parts.map((note) => `  (${note})`).join('');
}

function stretchStatus({ stretch, stretchPreview }: PreviewedClip, pending: boolean): string {
  const isActive = stretch && isStretchActive(stretch);
  const ratio = isActive ? stretch.ratio : 1;
  if (stretchPreview) return `stretch ${ratioText(ratio * stretchPreview)}`;
  if (!isActive) return '';
  const { semitones } = stretch;
  const pitch = semitones === 0 ? '' : ` ${semitones > 0 ? '+' : ''}${semitones} st`;
  return `${pending ? 'stretching… ' : ''}${ratioText(ratio)}${pitch}`;
}

/** A small label after the name, for how the audio of the clip was made. */
export interface ClipBadge {
  readonly text: string;
  /** Whether it has the colour of remix seams. */
  readonly isRemix: boolean;
}

export function clipBadges(view: MultitrackView, { remix, sourceId, soundAssistant }: Clip): ClipBadge[] {
  const type = audioTypes.find(({ id }) => id === soundAssistant?.type);
  const remixing = view.doc.pool.get(sourceId)?.pending ? 'remixing…' : 'remix';
  return [
    ...(remix ? [{ text: remixing, isRemix: true }] : []),
    ...(type ? [{ text: type.label, isRemix: false }] : []),
  ];
}
