import { activeAudioDocument } from '../../audio/audio-document';
import type { EffectValues } from '../../effects/params';
import { normalizeValues } from '../../effects/values';
import type { EffectDialogContext } from '../editor';
import { paramControls, watchValues } from '../form/bound-controls';

/** Asks where a sound goes, if there is a selection that it may take the place of. */
export function choosePlacement(context: EffectDialogContext): HTMLElement | null {
  return activeAudioDocument(context.app)?.hasSelection ? paramControls(context, ['placement']) : null;
}

/** How long a sound is that may take the place of the selection. */
export interface SelectionFill {
  /** Whether it takes that place now. */
  readonly isOn: boolean;
  /** The duration for where it does not. */
  readonly insertDuration: number;
  /** The values of the dialog with a duration to the frame. */
  exact<Values extends EffectValues>(values: Values): Values;
}

/**
 * Has a sound be as long as the selection whenever "Replace Selection" is chosen, so that a bleep over a word moves
 * nothing behind it. Another duration can still be typed. "Insert at Playhead" brings back the one from before.
 */
export function fillSelection(context: EffectDialogContext): SelectionFill {
  const file = activeAudioDocument(context.app);
  const { start, end } = file?.selection ?? { start: 0, end: 0 };
  const selectedSeconds = (end - start) / (file?.sampleRate ?? 1);
  /** The same in the steps of the dialog. */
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
