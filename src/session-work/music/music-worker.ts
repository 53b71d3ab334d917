import { serveJobs, type ThreadJob, throttleProgress } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { analyzeMusic, type MusicBlock } from '../../session/remix/analysis';
import { jumpCandidates } from '../../session/remix/jumps';
import { planRemix } from '../../session/remix/plan';
import { alignSpeech } from '../../session/speech-align';
import type { AlignProtocol, AnalyzeProtocol, PlanProtocol } from './music-messages';

serveJobs<AnalyzeProtocol | PlanProtocol | AlignProtocol>((request, job) => {
  const onProgress = throttleProgress((progress) => job.tell({ progress }), 50);
  switch (request.type) {
    case 'analyze': {
      const read = (from: number, to: number, used?: MusicBlock) =>
        (job as ThreadJob<AnalyzeProtocol>).ask(transfer({ from, to, used }, used ?? []));
      return analyzeMusic({ ...request, read }, onProgress);
    }
    case 'plan':
      return planRemix(request.analysis, request.options, cacheJumps(request.analysisId));
    case 'align': {
      const { reference, unaligned, rate, precision } = request;
      const aligned = alignSpeech(reference, unaligned, rate, { precision, onProgress });
      return transfer(aligned, aligned.channels);
    }
  }
});

let latestJumps: { readonly key: string; readonly found: ReturnType<typeof jumpCandidates> } | null = null;

/** Caches the latest jump candidates, which take nearly all of the time and don't depend on the target length. */
function cacheJumps(analysisId: number): typeof jumpCandidates {
  return (analysis, options) => {
    const key = JSON.stringify([analysisId, options]);
    if (latestJumps?.key !== key) latestJumps = { key, found: jumpCandidates(analysis, options) };
    return latestJumps.found;
  };
}
