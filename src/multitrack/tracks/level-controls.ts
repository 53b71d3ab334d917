import { createHotNumber, type HotNumber } from '../../core/ui/controls/hot-number';
import { createKnob, type Knob } from '../../core/ui/controls/knob';
import { silentVolume } from '../../session/records';
import { loudestVolume } from '../fader-curve';
import { formatDbShort, formatPan, formatVolumeDb, parseDb, parsePan } from '../level-text';

interface LevelOptions {
  readonly label: string;
  /** Hears of values on the way, and of those that are to stay. */
  set(value: number, phase: 'input' | 'change'): void;
}

interface VolumeOptions extends LevelOptions {
  readonly loudest?: number;
}

/** A knob that is turned down all the way means silence. */
const lowestKnobVolume = -60;

const volumeRange = { step: 0.1, value: 0, defaultValue: 0 };
const panRange = { min: -100, max: 100, step: 1, value: 0, defaultValue: 0 };

export function createVolumeKnob({
  set,
  loudest = loudestVolume,
  ...options
}: VolumeOptions & { readonly size: number }): Knob {
  const meant = (value: number) => (value <= lowestKnobVolume ? silentVolume : value);
  const knob = createKnob({
    ...volumeRange,
    ...options,
    ...report((value, phase) => set(meant(value), phase)),
    min: lowestKnobVolume,
    max: loudest,
    format: (value) => formatVolumeDb(meant(value)),
  });
  return showOnce(knob, (value) => Math.max(lowestKnobVolume, value));
}

export function createVolumeField({ label, set, loudest = loudestVolume }: VolumeOptions): HotNumber {
  const range = { ...volumeRange, min: silentVolume, max: loudest };
  return showOnce(
    createHotNumber({ ...range, label, format: formatDbShort, parse: parseDb, ...report(set) }),
  );
}

export function createPanKnob({ label, size, set }: LevelOptions & { readonly size: number }): Knob {
  return showOnce(createKnob({ ...panRange, label, size, bipolar: true, format: formatPan, ...report(set) }));
}

export function createPanField({
  label,
  set,
  format = formatPan,
}: LevelOptions & { format?(pan: number): string }): HotNumber {
  return showOnce(createHotNumber({ ...panRange, label, format, parse: parsePan, ...report(set) }));
}

function report(set: LevelOptions['set']) {
  return {
    onInput: (value: number) => set(value, 'input'),
    onChange: (value: number) => set(value, 'change'),
  };
}

/** While a session plays, levels are shown anew with every frame. Only those that moved are drawn. */
function showOnce<Control extends Knob | HotNumber>(
  control: Control,
  toShown = (value: number) => value,
): Control {
  const { getValue, setValue } = control;
  return Object.assign(control, {
    setValue(value: number) {
      const shown = toShown(value);
      if (shown !== getValue()) setValue(shown);
    },
  });
}
