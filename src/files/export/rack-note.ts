import type { AudioDocument } from '../../audio/audio-document';
import { buildElement } from '../../core/ui/element';
import { playsThroughRack } from '../../effect-ui/rack/rack-store';

/** For dialogs that write a file which is heard through its Effects Rack: what they write sounds without it. */
export function buildRackNote(document: AudioDocument): HTMLElement | false {
  const text = 'The Effects Rack is heard, but is not in the file until you apply it.';
  return playsThroughRack(document) && buildElement('p.note', text);
}
