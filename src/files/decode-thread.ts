import { type JobOptions, runInThread } from '../engine/threads/thread';
import type { DecodeProtocol } from './decode-messages';
import DecodeWorker from './decode-worker?worker&inline';

/** Reads a file in a thread of its own. What it needs for that is loaded with this module, and then at hand. */
export function decodeInThread(
  request: DecodeProtocol['request'],
  options: JobOptions<DecodeProtocol>,
): Promise<DecodeProtocol['result']> {
  return runInThread<DecodeProtocol>(() => new DecodeWorker(), request, options);
}
