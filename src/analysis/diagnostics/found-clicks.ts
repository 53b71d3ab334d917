import type { AudioState } from '../../audio/state';
import type { FrameSpan } from '../../core/frame-spans';
import { pluralize } from '../../core/pluralize';
import type { ClickSearch } from '../../effects/declick/click-search';
import { type ClickedAudio, repairInPasses } from '../../effects/declick/passes';
import type { DetectedRange } from '../../effects/detections';
import type { EffectValues } from '../../effects/params';
import { declickProblems, fillGaps } from './repair';
import { type DiagnosticsJob, withRunner } from './runner';
import { scanDiagnostic } from './scan';

/** The parameters of the scan that has detected the clicks. */
export interface ClickScanParameters {
  /** The diagnostic, its values, and the search settings derived from them. */
  readonly effect: 'declicker' | 'clickPop';
  readonly values: EffectValues;
  readonly search: ClickSearch;
  readonly range: FrameSpan;
}

/**
 * Repairs clicks in several passes, with the same samples as the effect gives for a whole file. Returns the clicks that
 * are removed.
 */
export async function repairFoundClicks<Click extends DetectedRange>(
  found: AudioState,
  clicks: readonly Click[],
  { effect, values, search, range: [start, end] }: ClickScanParameters,
  job: DiagnosticsJob,
): Promise<{ state: AudioState; removed: ReadonlySet<Click> }> {
  const { oversample } = search.detector;
  let state = found;
  const removed = await withRunner(job, (runner) => {
    const part = { runner, signal: job.signal };
    const audio: ClickedAudio = {
      async repair(open, onProgress) {
        const before = state;
        state = await declickProblems(before, open, { oversample, ...part, onProgress });
        return open.filter((click) => wasChanged(click, before, state));
      },
      async find(near, onProgress) {
        const { channels, sampleRate: rate } = state;
        const request = { effect, values, channels, rate, start, end, near };
        return search.select((await scanDiagnostic({ ...request, ...part, onProgress })).problems);
      },
    };
    return repairInPasses(audio, clicks, search.passes, job.onProgress);
  });
  // If all clicks are left, the state must stay the same, so that there is no undo step.
  return { state: removed.size > 0 ? state : found, removed };
}

/** Interpolates clicks even if they look like onsets. Those without sound around them stay unchanged. */
export async function rebuildClicks<Click extends DetectedRange>(
  found: AudioState,
  clicks: readonly Click[],
  job: DiagnosticsJob,
): Promise<{ state: AudioState; removed: ReadonlySet<Click> }> {
  const state = await fillGaps(found, clicks, job);
  return { state, removed: new Set(clicks.filter((click) => wasChanged(click, found, state))) };
}

/** Whether a repair changed a click in all of its channels. */
function wasChanged({ start, end, channels }: DetectedRange, before: AudioState, after: AudioState): boolean {
  return channels.every((channel) => {
    const old = before.channels[channel].toArray(start, end);
    return after.channels[channel].toArray(start, end).some((sample, i) => sample !== old[i]);
  });
}

/** Describes the outcome of a repair. */
export function describeRepair(done: number, left: number): string {
  const unchanged = `left as ${left === 1 ? 'it was' : 'they were'}.`;
  if (done === 0) return `${pluralize(left, 'click')} ${unchanged}`;
  return `Repaired ${pluralize(done, 'click')}${left > 0 ? `, ${left} ${unchanged}` : '.'}`;
}
