import type { SinkContext } from './output';

/**
 * Whether the browser finds nothing to play through. Chromium then plays into nothing, in time and without a word, but
 * tells who asks it for the default device. False where browsers do not tell.
 */
export async function lacksOutput(): Promise<boolean> {
  if (!('setSinkId' in AudioContext.prototype)) return false;
  const devices = await navigator.mediaDevices?.enumerateDevices().catch(() => null);
  // Extensions that guard privacy empty the list, too.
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
