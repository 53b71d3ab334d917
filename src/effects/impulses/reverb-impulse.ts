import { contentHash } from '../kernel-data';
import { getLoadedImpulse, maxImpulseSeconds, prepareLoadedImpulse } from './loaded-impulses';
import { type ImpulseValues, impulseLength, roomPresets, synthesizeImpulse } from './rooms';

/** The value of the Impulse choice that stands for a file. */
export const loadedImpulseIndex = roomPresets.length;

const largeHall = 2;
/** Those that were asked for last stay, for whoever goes back and forth between some. */
const maxRecent = 4;
let recent: readonly Float32Array<ArrayBuffer>[] = [];
/** All others stay for as long as a graph plays them: each move of a control makes a graph with all of them. */
const cache = new Map<string, WeakRef<Float32Array<ArrayBuffer>>>();
const collected = new FinalizationRegistry((id: string) => {
  if (!cache.get(id)?.deref()) cache.delete(id);
});

/**
 * What a convolution reverb sounds like, with an id that changes whenever the sound does. A file that is not loaded
 * on this device gives way to the Large Hall.
 */
export function reverbImpulseBlob(
  values: ImpulseValues,
  rate: number,
): { id: string; ir: Float32Array<ArrayBuffer> } {
  const { impulse, file } = resolveImpulse(values);
  const { roomSize, dampLF, dampHF, impulseName } = values;
  const name = file ? `${impulseName}#${file.version}` : '';
  const id = contentHash([impulse, roomSize, dampLF, dampHF, rate, name]);
  let ir = cache.get(id)?.deref();
  if (!ir) {
    ir = file ? prepareLoadedImpulse(file, values, rate) : synthesizeImpulse({ ...values, impulse }, rate);
    cache.set(id, new WeakRef(ir));
    collected.register(ir, id);
  }
  recent = [ir, ...recent.filter((other) => other !== ir)].slice(0, maxRecent);
  return { id, ir };
}

/** Frames that it rings on. */
export function reverbImpulseLength(values: ImpulseValues, rate: number): number {
  const { impulse, file } = resolveImpulse(values);
  if (!file) return impulseLength({ ...values, impulse }, rate);
  const seconds = (file.channels[0].length * values.roomSize) / (100 * file.rate);
  return Math.round(Math.min(maxImpulseSeconds, seconds) * rate);
}

/** The file that has a reverb's impulse response; null for the rooms. */
export function impulseFileOf({
  impulse,
  impulseName,
}: { readonly [Id in keyof ImpulseValues]?: unknown }): string | null {
  return impulse === loadedImpulseIndex && typeof impulseName === 'string' && impulseName
    ? impulseName
    : null;
}

function resolveImpulse({ impulse, impulseName }: ImpulseValues) {
  const file = impulse === loadedImpulseIndex ? getLoadedImpulse(impulseName) : null;
  return { file, impulse: impulse === loadedImpulseIndex && !file ? largeHall : impulse };
}
