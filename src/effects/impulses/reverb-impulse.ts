import { contentHash } from '../kernel-data';
import { getLoadedImpulse, longestImpulseSeconds, prepareLoadedImpulse } from './loaded-impulses';
import { type ImpulseValues, impulseLength, roomPresets, synthesizeImpulse } from './rooms';

/** The value of the Impulse choice that stands for a file. */
export const loadedImpulseIndex = roomPresets.length;

const largeHall = 2;
const mostKept = 4;
const kept = new Map<string, Float32Array<ArrayBuffer>>();

/**
 * What a convolution reverb sounds like, with an id that changes whenever the sound does. A file that is not loaded
 * on this device gives way to the Large Hall.
 */
export function reverbImpulseBlob(
  values: ImpulseValues,
  rate: number,
): { id: string; ir: Float32Array<ArrayBuffer> } {
  const { impulse, file } = impulseInUse(values);
  const { roomSize, dampLF, dampHF, impulseName } = values;
  const name = file ? `${impulseName}#${file.version}` : '';
  const id = contentHash([impulse, roomSize, dampLF, dampHF, rate, name]);
  const ir =
    kept.get(id) ??
    (file ? prepareLoadedImpulse(file, values, rate) : synthesizeImpulse({ ...values, impulse }, rate));
  kept.set(id, ir);
  for (const oldest of [...kept.keys()].slice(0, -mostKept)) kept.delete(oldest);
  return { id, ir };
}

/** Frames that it rings on. */
export function reverbImpulseLength(values: ImpulseValues, rate: number): number {
  const { impulse, file } = impulseInUse(values);
  if (!file) return impulseLength({ ...values, impulse }, rate);
  const seconds = (file.channels[0].length * values.roomSize) / (100 * file.rate);
  return Math.round(Math.min(longestImpulseSeconds, seconds) * rate);
}

function impulseInUse({ impulse, impulseName }: ImpulseValues) {
  const file = impulse === loadedImpulseIndex ? getLoadedImpulse(impulseName) : null;
  return { file, impulse: impulse === loadedImpulseIndex && !file ? largeHall : impulse };
}
