import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields, buildSelect, cancelAndOk, readNumber } from '../../core/ui/form';
import { roundTo } from '../../effects/values';
import type { SessionDocument } from '../../session/document';
import type { Clip, ClipStretch } from '../../session/records';
import { stretchModes, stretchSettingsOfSelection, unstretchedSpan } from '../../session/stretch/settings';
import { clipStretcher } from '../../session/stretch/stretcher';

/** Sets how long clips are and how high they sound. */
export async function openStretchProperties(
  app: App,
  session: SessionDocument,
  clips: readonly Clip[],
): Promise<void> {
  const settings = stretchSettingsOfSelection(clips);
  const original = unstretchedSpan(clips[0]).length / session.sampleRate;
  // The field for it is too coarse for a clip that is to end with a picture.
  let { ratio } = settings;
  const mode = buildSelect(
    stretchModes.map(({ id, label }) => [id, label] as const),
    settings.mode,
  );
  const percent = buildElement('input', {
    type: 'number',
    min: 10,
    max: 1000,
    step: 0.1,
    value: roundTo(100 * ratio, 1),
  });
  const duration = buildElement('input', {
    type: 'number',
    min: 0.001,
    step: 0.001,
    value: (original * ratio).toFixed(3),
    disabled: clips.length !== 1,
  });
  const semitones = buildElement('input', {
    type: 'number',
    min: -24,
    max: 24,
    step: 1,
    value: settings.semitones,
  });
  const formants = buildCheckBox('Preserve formants when the pitch shifts', settings.formants);

  const switchOn = () => {
    if (mode.value === 'off') mode.value = app.prefs.get('clipStretchMode');
  };
  percent.addEventListener('input', () => {
    ratio = (percent.valueAsNumber || 100) / 100;
    duration.value = (original * ratio).toFixed(3);
    switchOn();
  });
  duration.addEventListener('input', () => {
    ratio = (duration.valueAsNumber || original) / original;
    percent.value = String(roundTo(100 * ratio, 1));
    switchOn();
  });
  semitones.addEventListener('input', switchOn);

  const confirmed = await showDialog({
    title: 'Stretch Properties',
    body: buildElement(
      'div.form',
      buildElement(
        'p.note',
        'Realtime renders quickly in the background and previews at once; Rendered uses the highest quality. Off plays the clip unstretched.',
      ),
      buildFields(
        ['Mode:', mode],
        ['Stretch (%):', percent],
        ['Duration (s):', duration, `original ${original.toFixed(3)} s`],
        ['Pitch Shift:', semitones, 'semitones'],
        ['Formants:', formants.el],
      ),
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return;
  const ids = clips.map(({ id }) => id);
  clipStretcher(app, session).apply('Stretch Properties', ids, {
    mode: mode.value as ClipStretch['mode'],
    ratio,
    semitones: readNumber(semitones, 0),
    formants: formants.box.checked,
  });
}
