import { expect, test, vi } from 'vitest';
import { App } from '../core/app';
import { Prefs } from '../core/prefs';
import { AudioEngine } from '../engine/engine';
import { installLocalSdk } from '../host/local-sdk';
import { warnOfStorageLifetime } from './storage-lifetime';

test('warns once that Safari deletes files that stay unused', async () => {
  installLocalSdk();
  vi.spyOn(navigator, 'vendor', 'get').mockReturnValue('Apple Computer, Inc.');
  vi.spyOn(navigator.storage, 'persist').mockResolvedValue(false);
  const app = new App(new AudioEngine(), new Prefs(null));
  const notify = vi.spyOn(app, 'notify');
  for (let saved = 0; saved < 2; saved++) await warnOfStorageLifetime(app);
  expect(notify.mock.calls).toEqual([[expect.stringContaining('for a week'), { warning: true }]]);
  expect(app.prefs.get('dismissedNotices')).toHaveLength(1);
});
