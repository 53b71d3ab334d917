import type { App } from '../../core/app';
import { roundTo } from '../../core/numbers';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import {
  buildCheckBox,
  buildFields,
  buildSelect,
  cancelAndOk,
  readNumber,
  trackTouched,
} from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { parseNumber } from '../../core/ui/number-text';
import type { SessionDocument } from '../../session/document';
import type { Clip, ClipStretch } from '../../session/records';
import { withoutRemix } from '../../session/remix/edits';
import type { StretchPatch } from '../../session/stretch/edits';
import {
  stretchModes,
  stretchSettings,
  stretchSettingsOfSelection,
  unstretchedSpan,
} from '../../session/stretch/settings';
import { clipStretcher } from '../../session-work/renders/stretcher';

/** Edits the time-stretching and pitch shift of clips. */
export async function openStretchProperties(
  app: App,
  session: SessionDocument,
  clips: readonly Clip[],
): Promise<void> {
  const settings = stretchSettingsOfSelection(clips);
  // Stretching a clip removes its remix.
  const originalSeconds = unstretchedSpan(withoutRemix(clips[0])).length / session.sampleRate;
  /**
   * The entered ratio with full precision. The fields round it, which is too coarse for a clip that must end together
   * with a picture.
   */
  let enteredRatio: number | null = null;
  const mode = buildSelect(
    stretchModes.map(({ id, label }) => [id, label] as const),
    settings.mode,
  );
  const percent = buildNumberField({
    min: 10,
    max: 1000,
    step: 0.1,
    value: roundTo(100 * settings.ratio, 1),
  });
  const duration = buildNumberField(
    {
      min: 0.001,
      step: 0.001,
      value: (originalSeconds * settings.ratio).toFixed(3),
      disabled: clips.length !== 1,
      'data-hint': 'Enter a duration in seconds, such as 7.5.',
    },
    (text) => {
      const seconds = parseNumber(text);
      return Number.isNaN(seconds) ? app.parseLength(text, session.sampleRate) / session.sampleRate : seconds;
    },
  );
  const semitones = buildNumberField({
    min: -24,
    max: 24,
    step: 1,
    value: settings.semitones,
  });
  const formants = buildCheckBox('Preserve formants when the pitch shifts', settings.formants);

  const touched = trackTouched(mode, semitones, formants.box);

  const enableStretch = () => {
    if (mode.value === 'off') mode.value = app.prefs.get('clipStretchMode');
  };
  /** Stores the entered ratio. An empty field keeps the current one. */
  const enterRatio = (ratio: number) => {
    enteredRatio = ratio > 0 ? ratio : null;
    if (enteredRatio) enableStretch();
    return enteredRatio ?? settings.ratio;
  };
  percent.addEventListener('input', () => {
    duration.value = (originalSeconds * enterRatio(percent.valueAsNumber / 100)).toFixed(3);
  });
  duration.addEventListener('input', () => {
    percent.value = String(roundTo(100 * enterRatio(duration.valueAsNumber / originalSeconds), 1));
  });
  semitones.addEventListener('input', enableStretch);
  // Pitch is shifted by whole semitones. Rounding the field at once shows that.
  semitones.addEventListener('change', () => {
    semitones.valueAsNumber = Math.round(semitones.valueAsNumber);
  });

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
        ['Duration (s):', duration, `original ${originalSeconds.toFixed(3)} s`],
        ['Pitch Shift:', semitones, 'semitones'],
        ['Formants:', formants.el],
      ),
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return;
  const shift = touched.has(semitones) ? readNumber(semitones, Number.NaN) : Number.NaN;
  const enablesStretch = enteredRatio !== null || Number.isFinite(shift);
  const patch: StretchPatch = {
    ...(enteredRatio !== null && { ratio: enteredRatio }),
    ...(Number.isFinite(shift) && { semitones: shift }),
    ...(touched.has(formants.box) && { formants: formants.box.checked }),
  };
  const selectedMode = mode.value as ClipStretch['mode'];
  const ids = clips.map(({ id }) => id);
  clipStretcher(app, session).apply('Stretch Properties', ids, (clip) => {
    const isOff = stretchSettings(clip).mode === 'off';
    return touched.has(mode) || (enablesStretch && isOff) ? { ...patch, mode: selectedMode } : patch;
  });
}
