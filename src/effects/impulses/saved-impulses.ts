import { fileExtension, stripExtension, truncateName } from '../../core/file-names';
import { RecordStore, resultOf } from '../../core/record-store';
import { loadDsp } from '../../engine/dsp';
import { maxTextLength } from '../values';
import { getLoadedImpulse, type LoadedImpulse, storeLoadedImpulse } from './loaded-impulses';

interface ImpulseRecord extends LoadedImpulse {
  /** The name of the file, which is the key. */
  readonly name: string;
  readonly savedAt: number;
}

const impulses = new RecordStore('quavelle-impulses', 'impulses', 'name');
/** The impulse responses whose current content is stored on this device. */
const saved = new WeakSet<LoadedImpulse>();

/** Stores loaded impulse responses on this device. If the storage is full, they are available until the page closes. */
export async function saveImpulses(names: Iterable<string>): Promise<void> {
  const records: ImpulseRecord[] = [];
  const unsaved: LoadedImpulse[] = [];
  for (const name of new Set(names)) {
    const impulse = getLoadedImpulse(name);
    if (!impulse || saved.has(impulse)) continue;
    const { rate, channels } = impulse;
    unsaved.push(impulse);
    // Copies, since storing a view would store its whole buffer.
    records.push({ name, rate, channels: channels.map((samples) => samples.slice()), savedAt: Date.now() });
  }
  if (records.length === 0) return;
  for (const impulse of unsaved) saved.add(impulse);
  try {
    await impulses.transaction('readwrite', (store) =>
      Promise.all(records.map((each) => resultOf(store.put(each)))),
    );
  } catch {
    for (const impulse of unsaved) saved.delete(impulse);
  }
}

/**
 * Loads stored impulse responses that the page does not have yet. Returns the names that are missing on this device,
 * too.
 */
export async function restoreImpulses(names: Iterable<string>): Promise<string[]> {
  const missing = () => [...new Set(names)].filter((name) => !getLoadedImpulse(name));
  const requested = missing();
  if (requested.length === 0) return [];
  const records: (ImpulseRecord | undefined)[] = await impulses
    .transaction('readonly', (store) => Promise.all(requested.map((name) => resultOf(store.get(name)))))
    .catch(() => []);
  const dsp = await loadDsp();
  for (const record of records) {
    if (!record || !(record.rate > 0) || !record.channels?.length) continue;
    const { name, rate, channels } = record;
    // The user may have loaded another file with this name meanwhile.
    if (getLoadedImpulse(name)) continue;
    storeLoadedImpulse(name, { rate, channels }, dsp);
    saved.add(getLoadedImpulse(name)!);
  }
  return missing();
}

/**
 * Returns a unique name for an impulse response: that of its file, with a number if another one has it. Reverbs
 * identify impulse responses by name only.
 */
export async function uniqueImpulseName(fileName: string, impulse: LoadedImpulse): Promise<string> {
  const extension = fileExtension(fileName);
  const stem = truncateName(stripExtension(fileName), maxTextLength / 2);
  for (let number = 1; ; number++) {
    const name = number === 1 ? fileName : `${stem} ${number}${extension && `.${extension}`}`;
    await restoreImpulses([name]);
    const existing = getLoadedImpulse(name);
    if (!existing || isSame(existing, impulse)) return name;
  }
}

function isSame(a: LoadedImpulse, b: LoadedImpulse): boolean {
  return (
    a.rate === b.rate &&
    a.channels.length === b.channels.length &&
    a.channels.every((samples, c) => {
      const others = b.channels[c];
      return samples.length === others.length && samples.every((sample, i) => sample === others[i]);
    })
  );
}

/** The names of all impulse responses on this device. */
export async function listSavedImpulses(): Promise<string[]> {
  const names = await impulses
    .transaction('readonly', (store) => resultOf(store.getAllKeys()))
    .catch(() => []);
  return names.map(String);
}
