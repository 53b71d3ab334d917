import { clamp } from '../../core/numbers';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import type { NewTrack } from '../../session/edits/tracks';

const kinds: readonly (readonly [label: string, track: NewTrack])[] = [
  ['Stereo Audio Track', { type: 'audio', channels: 2 }],
  ['Mono Audio Track', { type: 'audio', channels: 1 }],
  ['Stereo Bus Track', { type: 'bus', channels: 2 }],
  ['Mono Bus Track', { type: 'bus', channels: 1 }],
  ['5.1 Audio Track', { type: 'audio', channels: 6 }],
  ['5.1 Bus Track', { type: 'bus', channels: 6 }],
];

export interface NewTracks {
  readonly count: number;
  readonly track: NewTrack;
}

/** Asks for the number and type of new tracks. Returns null if cancelled. */
export async function askNewTracks(): Promise<NewTracks | null> {
  const count = buildNumberField({ min: 1, max: 64, step: 1, value: 1 });
  const kind = buildSelect(kinds.map(([label], index) => [index, label] as const));
  const confirmed = await showDialog({
    title: 'Add Tracks',
    body: buildElement('div.form', buildFields(['Add:', count], ['Type:', kind])),
    buttons: cancelAndOk,
  });
  if (!confirmed) return null;
  return { count: clamp(Math.round(count.valueAsNumber || 1), 1, 64), track: kinds[Number(kind.value)][1] };
}
