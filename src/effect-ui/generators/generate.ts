import { runInThread } from '../../engine/threads/thread';
import type { GenerateProtocol, GenerateRequest } from './generate-channels';
import type { ReportProgress } from './tone';

export interface Generated {
  readonly channels: Float32Array<ArrayBuffer>[];
  readonly rate: number;
}

/** Generates sound in a thread, which ends when the signal is aborted. */
export async function generate(
  request: GenerateRequest,
  signal: AbortSignal,
  onProgress: ReportProgress = () => {},
): Promise<Generated> {
  const { default: GenerateWorker } = await import('./generate-worker?worker&inline');
  const channels = await runInThread<GenerateProtocol>(() => new GenerateWorker(), request, {
    signal,
    onPart: (fraction) => void onProgress(fraction),
  });
  return { channels, rate: request.rate };
}
