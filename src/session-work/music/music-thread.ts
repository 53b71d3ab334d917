import type { SampleChannel } from '../../audio/samples';
import { memoize } from '../../core/memoize';
import { readInto } from '../../effects/apply/run-on-range';
import { runInThread } from '../../engine/threads/thread';
import { ThreadPool } from '../../engine/threads/thread-pool';
import { transfer } from '../../engine/threads/thread-protocol';
import type { MusicAnalysis } from '../../session/remix/analysis';
import type { PlanOptions, RemixPlan } from '../../session/remix/plan';
import type { AlignedSpeech, AlignPrecision } from '../../session/speech-align';
import type { WorkOptions } from '../report-progress';
import type { AlignProtocol, AnalyzeProtocol, PlanProtocol } from './music-messages';
import MusicWorker from './music-worker?worker&inline';

const startWorker = () => new MusicWorker();

/** Analyses the beats of music in a thread. */
export function analyzeInThread(
  channels: readonly SampleChannel[],
  rate: number,
  { signal, onProgress }: WorkOptions = {},
): Promise<MusicAnalysis> {
  const request = { type: 'analyze', rate, length: channels[0]?.length ?? 0 } as const;
  return runInThread<AnalyzeProtocol>(startWorker, request, {
    signal,
    failure: 'The music could not be analysed.',
    onPart(part) {
      if ('progress' in part) {
        onProgress?.(part.progress);
        return;
      }
      const { from, to, used } = part;
      const samples = channels.map((channel, c) => readInto(channel, from, to, used?.[c]));
      return transfer(samples, samples);
    },
  });
}

let planners: ThreadPool<PlanProtocol> | undefined;
let analysisCount = 0;
const analysisIdOf = memoize((_: MusicAnalysis) => ++analysisCount);

/** Plans a remix. The thread is kept for a while, since users try several settings. */
export function planInThread(analysis: MusicAnalysis, options: PlanOptions): Promise<RemixPlan> {
  planners ??= new ThreadPool(startWorker, 1);
  return planners.run({ type: 'plan', analysisId: analysisIdOf(analysis), analysis, options });
}

/** Aligns speech to another recording of the same words. The samples are transferred to the thread. */
export function alignInThread(
  reference: readonly Float32Array<ArrayBuffer>[],
  unaligned: readonly Float32Array<ArrayBuffer>[],
  rate: number,
  { precision = 'medium', signal, onProgress }: WorkOptions & { precision?: AlignPrecision } = {},
): Promise<AlignedSpeech> {
  const request = { type: 'align', reference, unaligned, rate, precision } as const;
  return runInThread<AlignProtocol>(startWorker, transfer(request, [...reference, ...unaligned]), {
    signal,
    failure: 'The speech could not be aligned.',
    onPart: ({ progress }) => onProgress?.(progress),
  });
}
