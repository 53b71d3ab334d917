import { activeAudioDocument } from '../../audio/audio-document';
import type { EffectValues } from '../../effects/params';
import { normalizeValues } from '../../effects/values';
import type { EffectDialogContext } from '../editor';
import { paramControls, watchValues } from '../form/bound-controls';

/** The control for the placement, or null without a selection to replace. */
export function choosePlacement(context: EffectDialogContext): HTMLElement | null {
  return activeAudioDocument(context.app)?.hasSelection ? paramControls(context, ['placement']) : null;
}

/** The state of the placement in a generator's dialog: whether the sound will fill the selection. */
export interface SelectionFill {
  /** Whether it replaces the selection. */
  readonly isOn: boolean;
  /** The duration for "Insert at Playhead". */
  readonly insertDuration: number;
  /** Returns the values with the unrounded duration. */
  exact<Values extends EffectValues>(values: Values): Values;
}

/**
 * Sets the duration to that of the selection while "Replace Selection" is chosen, so that a bleep over a word does not
 * move the audio after it. Another duration can still be typed. "Insert at Playhead" restores the previous one.
 */
export function fillSelection(context: EffectDialogContext): SelectionFill {
  const file = activeAudioDocument(context.app);
  const { start, end } = file?.selection ?? { start: 0, end: 0 };
  const selectedSeconds = (end - start) / (file?.sampleRate ?? 1);
  /** The duration, rounded to the steps of the dialog. */
  const roundedSeconds = normalizeValues(context.def, { duration: selectedSeconds }).duration;
  let isOn = false;
  let insertDuration = Number(context.values.duration);
  watchValues(context, ({ placement, duration }) => {
    const fills = selectedSeconds > 0 && placement === 'replace';
    if (fills !== isOn) {
      isOn = fills;
      context.set('duration', fills ? selectedSeconds : insertDuration);
    } else if (!fills) insertDuration = Number(duration);
  });
  return {
    get isOn() {
      return isOn;
    },
    get insertDuration() {
      return insertDuration;
    },
    exact: (values) =>
      isOn && values.duration === roundedSeconds ? { ...values, duration: selectedSeconds } : values,
  };
}
