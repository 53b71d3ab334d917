import type { AudioDocument } from '../../audio/audio-document';
import { buildElement } from '../../core/ui/element';
import { playsThroughRack } from '../../effect-ui/rack/rack-store';

/** A note for export dialogs if the document plays through its Effects Rack, which is not exported. */
export function buildRackNote(document: AudioDocument): HTMLElement | false {
  const text = 'The Effects Rack is heard, but is not in the file until you apply it.';
  return playsThroughRack(document) && buildElement('p.note', text);
}
