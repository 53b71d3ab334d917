import { createHotNumber, type HotNumber } from '../../core/ui/controls/hot-number';
import { createKnob, type Knob } from '../../core/ui/controls/knob';
import { silentVolume } from '../../session/records';
import { maxVolume } from '../fader-curve';
import { formatDbShort, formatPan, formatVolumeDb, parseDb, parsePan } from '../level-text';

interface LevelOptions {
  readonly label: string;
  /** Called for each value during a gesture with "input", and for the final one with "change". */
  set(value: number, phase: 'input' | 'change'): void;
}

interface VolumeOptions extends LevelOptions {
  readonly max?: number;
}

/** The minimum of the knob, which stands for silence. */
const minKnobVolume = -60;

const volumeRange = { step: 0.1, value: 0, defaultValue: 0 };
const panRange = { min: -100, max: 100, step: 1, value: 0, defaultValue: 0 };

export function createVolumeKnob({
  set,
  max = maxVolume,
  ...options
}: VolumeOptions & { readonly size: number }): Knob {
  const toVolume = (value: number) => (value <= minKnobVolume ? silentVolume : value);
  const knob = createKnob({
    ...volumeRange,
    ...options,
    ...valueCallbacks((value, phase) => set(toVolume(value), phase)),
    min: minKnobVolume,
    max,
    format: (value) => formatVolumeDb(toVolume(value)),
  });
  return skipUnchanged(knob, (value) => Math.max(minKnobVolume, value));
}

export function createVolumeField({ label, set, max = maxVolume }: VolumeOptions): HotNumber {
  const range = { ...volumeRange, min: silentVolume, max };
  return skipUnchanged(
    createHotNumber({ ...range, label, format: formatDbShort, parse: parseDb, ...valueCallbacks(set) }),
  );
}

export function createPanKnob({ label, size, set }: LevelOptions & { readonly size: number }): Knob {
  return skipUnchanged(
    createKnob({ ...panRange, label, size, bipolar: true, format: formatPan, ...valueCallbacks(set) }),
  );
}

export function createPanField({
  label,
  set,
  format = formatPan,
}: LevelOptions & { format?(pan: number): string }): HotNumber {
  return skipUnchanged(
    createHotNumber({ ...panRange, label, format, parse: parsePan, ...valueCallbacks(set) }),
  );
}

function valueCallbacks(set: LevelOptions['set']) {
  return {
    onInput: (value: number) => set(value, 'input'),
    onChange: (value: number) => set(value, 'change'),
  };
}

/** Makes `setValue` ignore unchanged values, since playback sets all levels in each display frame. */
function skipUnchanged<Control extends Knob | HotNumber>(
  control: Control,
  toDisplayed = (value: number) => value,
): Control {
  const { getValue, setValue } = control;
  return Object.assign(control, {
    setValue(value: number) {
      const displayed = toDisplayed(value);
      if (displayed !== getValue()) setValue(displayed);
    },
  });
}
