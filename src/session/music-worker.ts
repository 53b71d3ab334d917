import { reportNowAndThen, serveJobs, type ThreadJob } from '../engine/threads/serve-jobs';
import { transfer } from '../engine/threads/thread-protocol';
import type { AlignProtocol, AnalyzeProtocol, PlanProtocol } from './music-messages';
import { analyzeMusic, type MusicPiece } from './remix/analysis';
import { planRemix } from './remix/plan';
import { alignSpeech } from './speech-align';

serveJobs<AnalyzeProtocol | PlanProtocol | AlignProtocol>((request, job) => {
  const onProgress = reportNowAndThen((progress) => job.tell({ progress }), 50);
  switch (request.type) {
    case 'analyze': {
      const read = (from: number, to: number, used?: MusicPiece) =>
        (job as ThreadJob<AnalyzeProtocol>).ask(transfer({ from, to, used }, used ?? []));
      return analyzeMusic({ ...request, read }, onProgress);
    }
    case 'plan':
      return planRemix(request.analysis, request.options);
    case 'align': {
      const { reference, unaligned, rate, precision } = request;
      const aligned = alignSpeech(reference, unaligned, rate, { precision, onProgress });
      return transfer(aligned, aligned.channels);
    }
  }
});
