import { type Marker, type MarkerType, markerTypes } from '../core/documents/markers';
import { showDialog } from '../core/ui/dialog';
import { buildElement } from '../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../core/ui/form';

/** Opens the dialog for a marker's properties. Resolves to the changed fields, or to null if cancelled. */
export async function openMarkerDialog(
  marker: Marker,
): Promise<Pick<Marker, 'name' | 'type' | 'description'> | null> {
  const name = buildElement('input', { type: 'text', value: marker.name });
  const type = buildSelect(
    markerTypes.map(({ id, label }) => [id, label]),
    marker.type,
  );
  const description = buildElement('textarea', { rows: 2, value: marker.description });
  const confirmed = await showDialog({
    title: 'Marker',
    body: buildFields(['Name:', name], ['Type:', type], ['Description:', description]),
    buttons: cancelAndOk,
  });
  if (!confirmed) return null;
  return { name: name.value, type: type.value as MarkerType, description: description.value };
}
