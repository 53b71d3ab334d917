import type { App } from '../core/app';
import type { Marker } from '../core/documents/markers';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import { buildNumberField } from '../core/ui/number-field';
import type { PlaylistEntry } from './playlist';

export interface PlaylistRowProps {
  /** Undefined if it has been deleted. */
  readonly marker: Marker | undefined;
  /** The duration with all loops, in frames. */
  readonly frames: number;
  readonly playing: boolean;
}

export function createPlaylistRow(
  app: App,
  { loops }: PlaylistEntry,
  { marker, frames, playing }: PlaylistRowProps,
): HTMLTableRowElement {
  const icon = playing ? 'transport-play' : marker?.duration === 0 ? 'flag' : 'bookmark';
  const name = marker ? marker.name || 'Untitled' : 'Deleted marker';
  // Sets the attribute instead of the property. Redraws compare rows by their attributes, and so keep a number that is
  // being typed.
  const field = buildNumberField({
    min: 1,
    max: 99,
    defaultValue: String(loops),
    'aria-label': `Loops for ${marker?.name || 'entry'}`,
  });
  return buildElement(
    'tr',
    { class: `${marker ? '' : 'missing'} ${playing ? 'playing' : ''}`.trim() },
    buildElement('td', { title: name, translate: 'no' }, createIcon(icon, 14), name),
    buildElement('td', field),
    buildElement('td.number', marker && app.formatLength(frames)),
  );
}
