import type { App } from '../../../core/app';
import { buildElement } from '../../../core/ui/element';
import { buildSelect, readNumber } from '../../../core/ui/form';
import { buildNumberField } from '../../../core/ui/number-field';
import type { CustomControl } from '../rows';

const maxBeats = 16;

export function renderTimeSignature({ prefs }: App): CustomControl {
  const limits = { min: 1, max: maxBeats, step: 1 };
  const beats = buildNumberField({ ...limits, 'aria-label': 'Beats per bar' });
  const note = buildSelect([2, 4, 8, 16].map((value) => [value, String(value)]));
  note.setAttribute('aria-label', 'Beat note');
  const refresh = () => {
    beats.value = String(prefs.get('beatsPerBar'));
    note.value = String(prefs.get('beatNote'));
  };
  beats.addEventListener('change', () => {
    prefs.set('beatsPerBar', Math.round(readNumber(beats, prefs.get('beatsPerBar'))));
    refresh();
  });
  note.addEventListener('change', () => prefs.set('beatNote', Number(note.value)));
  return { el: buildElement('div.field', beats, buildElement('span.unit', '/'), note), refresh };
}
