import { audioTypes } from '../../session/assistant/choices';
import type { Clip } from '../../session/records';
import { isStretchActive, ratioText } from '../../session/stretch/settings';
import type { PreviewedClip } from './clip-waves';
import type { MultitrackView } from './multitrack-view';

/** What stands after a clip's name: all that makes it play otherwise than its source. */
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

/** A small label behind the name, which tells what the clip's sound was made from. */
export interface ClipBadge {
  readonly text: string;
  /** In the colour of the seams. */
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
