import { RecordStore, resultOf } from '../../core/record-store';
import { type LoadedImpulse, storeLoadedImpulse } from './loaded-impulses';

interface ImpulseRecord extends LoadedImpulse {
  /** The file's name, which is the key. */
  readonly name: string;
  readonly savedAt: number;
}

const impulses = new RecordStore('quavelle-impulses', 'impulses', 'name');
const mostRecords = 4;

/** Keeps an impulse response on this device, beside the three saved last. False when that fails. */
export async function saveImpulse(name: string, { rate, channels }: LoadedImpulse): Promise<boolean> {
  try {
    // Copies, since a view would take all of its buffer along.
    const record: ImpulseRecord = {
      name,
      rate,
      channels: channels.map((samples) => samples.slice()),
      savedAt: Date.now(),
    };
    await impulses.open('readwrite', async (store) => {
      await resultOf(store.put(record));
      const records = (await resultOf(store.getAll())) as ImpulseRecord[];
      for (const old of latestFirst(records).slice(mostRecords)) store.delete(old.name);
    });
    return true;
  } catch {
    return false;
  }
}

/** Loads the impulse responses of earlier sessions, and gives their names, latest first. */
export async function restoreSavedImpulses(): Promise<string[]> {
  const saved = await listSavedImpulses();
  for (const { name, rate, channels } of saved.toReversed()) storeLoadedImpulse(name, { rate, channels });
  return saved.map(({ name }) => name);
}

async function listSavedImpulses(): Promise<ImpulseRecord[]> {
  try {
    const records = await impulses.open('readonly', (store) => resultOf(store.getAll()));
    return latestFirst(
      (records as ImpulseRecord[]).filter(
        ({ name, rate, channels }) => name && rate > 0 && channels?.length > 0,
      ),
    );
  } catch {
    return [];
  }
}

function latestFirst(records: readonly ImpulseRecord[]): ImpulseRecord[] {
  return records.toSorted((a, b) => b.savedAt - a.savedAt);
}
