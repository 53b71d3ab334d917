import { contentHash } from '../kernel-data';
import { getLoadedImpulse, maxImpulseSeconds, prepareLoadedImpulse } from './loaded-impulses';
import { type ImpulseValues, impulseLength, roomPresets, synthesizeImpulse } from './rooms';

/** The value of the Impulse parameter for a loaded file. */
export const loadedImpulseIndex = roomPresets.length;

const largeHall = 2;
/** The number of recently used impulse responses that stay in memory, to switch between them quickly. */
const maxRecent = 4;
let recent: readonly Float32Array<ArrayBuffer>[] = [];
/** A weak cache of the impulse responses that are in use. Every change of a control builds a graph with all of them. */
const cache = new Map<string, WeakRef<Float32Array<ArrayBuffer>>>();
const collected = new FinalizationRegistry((id: string) => {
  if (!cache.get(id)?.deref()) cache.delete(id);
});

/**
 * Returns the impulse response of a convolution reverb, and an id that changes with its content. A file that is missing
 * on this device is replaced by the Large Hall.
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

/** The length of the impulse response in frames. */
export function reverbImpulseLength(values: ImpulseValues, rate: number): number {
  const { impulse, file } = resolveImpulse(values);
  if (!file) return impulseLength({ ...values, impulse }, rate);
  const seconds = (file.channels[0].length * values.roomSize) / (100 * file.rate);
  return Math.round(Math.min(maxImpulseSeconds, seconds) * rate);
}

/** The name of the file with a reverb's impulse response. Null for the built-in rooms. */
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
