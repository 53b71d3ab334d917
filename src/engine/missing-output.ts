import type { SinkContext } from './output';

/**
 * Whether there is no output device. Chromium then runs the stream silently and without an error, but rejects when the
 * default device is selected. False in browsers that don't report it.
 */
export async function lacksOutput(): Promise<boolean> {
  if (!('setSinkId' in AudioContext.prototype)) return false;
  const devices = await navigator.mediaDevices?.enumerateDevices().catch(() => null);
  // Privacy extensions also return an empty list.
  if (!devices || devices.some(({ kind }) => kind === 'audiooutput')) return false;
  const options = { sinkId: { type: 'none' } };
  const context: SinkContext = new AudioContext(options as AudioContextOptions);
  try {
    await context.setSinkId!('');
    return false;
  } catch (error) {
    return (error as Error).name === 'NotFoundError';
  } finally {
    context.close().catch(() => undefined);
  }
}
