/*
 * Runs in a browser, since it needs real storage on the device. It saves impulse responses from
 * memory, then writes a record directly to the database to stand for one that an earlier page has
 * left, and restores it.
 */
import { expect, test } from 'vitest';
import { RecordStore, resultOf } from '../../core/record-store';
import { loadDsp } from '../../engine/dsp';
import { getLoadedImpulse, storeLoadedImpulse } from './loaded-impulses';
import { listSavedImpulses, restoreImpulses, saveImpulses } from './saved-impulses';

test('stores impulse responses, and restores them in the next page', async () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'tried'];
  const dsp = await loadDsp();
  for (const name of names) storeLoadedImpulse(name, { rate: 44100, channels: [Float32Array.of(1)] }, dsp);
  // `tried` stays in memory only, so the list must not contain it.
  await saveImpulses(names.slice(0, 5));
  expect(await listSavedImpulses()).toEqual(names.slice(0, 5));

  const earlier = { name: 'earlier', rate: 48000, channels: [Float32Array.of(2)], savedAt: 1 };
  const device = new RecordStore('quavelle-impulses', 'impulses', 'name');
  await device.transaction('readwrite', (store) => resultOf(store.put(earlier)));
  // `a` is already loaded and `earlier` comes from the database, so only `never` is reported.
  expect(await restoreImpulses(['a', 'earlier', 'never'])).toEqual(['never']);
  expect(getLoadedImpulse('earlier')).toMatchObject({ rate: 48000, channels: [Float32Array.of(2)] });
});
