import { SampleChannel } from '../../audio/samples';
import { type AudioState, stateLength } from '../../audio/state';
import { dbToGain } from '../../core/decibels';
import { findLimitedGain } from '../../effects/limited-gain';
import type { LoudnessResult } from '../../engine/analysis/lufs-meter';
import { getAnalysisPool } from '../../engine/analysis/pool';
import { type LoudnessMatchPlan, limitedNote } from './plan';
import type { MatchLoudnessSettings } from './settings';

const pieceFrames = 2 ** 18;

/** The maximum latency of the limiter beyond its lookahead, in frames. */
const extraLatency = 9;

interface MatchedAudio {
  readonly state: AudioState;
  /** The plan with the gain and the note that resulted. */
  readonly plan: LoudnessMatchPlan;
}

/**
 * Matches audio to the target loudness, as far as its peaks allow. If it is limited, a search finds the gain that makes
 * up for the loudness that the limiter takes.
 */
export async function matchLoudness(
  state: AudioState,
  plan: LoudnessMatchPlan,
  settings: MatchLoudnessSettings,
  onProgress: (fraction: number) => void,
): Promise<MatchedAudio> {
  if (plan.action !== 'limit') {
    return { state: (await applyLoudnessMatch(state, plan, settings, onProgress)).state, plan };
  }
  let limitedState = state;
  const { gainDb, integrated } = await findLimitedGain(plan.gainDb, settings.target, async (gainDb, pass) => {
    // Each pass fills half of the rest of the progress bar, since their number is unknown.
    const limited = await applyLoudnessMatch(state, { ...plan, gainDb }, settings, (done) =>
      onProgress(1 - (2 - done) / 2 ** pass),
    );
    limitedState = limited.state;
    return limited.loudness.integrated;
  });
  const isBelowTarget = settings.target - integrated > settings.tolerance;
  return {
    state: limitedState,
    plan: { ...plan, gainDb, note: isBelowTarget ? limitedNote(integrated) : plan.note },
  };
}

/** Applies a gain in a thread, and a limiter if the plan says so. Its latency is compensated. */
export async function applyLoudnessMatch(
  state: AudioState,
  { action, gainDb }: LoudnessMatchPlan,
  { peak, lookMs, releaseMs }: MatchLoudnessSettings,
  onProgress?: (fraction: number) => void,
): Promise<{ state: AudioState; loudness: LoudnessResult }> {
  const { sampleRate: rate, channels } = state;
  const limit = action === 'limit';
  const length = stateLength(state);
  // Silence after the end flushes the limiter's delay line.
  const total = length + (limit ? Math.round((rate * lookMs) / 1000) + extraLatency : 0);
  const measurement = await getAnalysisPool().measure({
    kind: 'limit',
    rate,
    channels: channels.length,
    gain: dbToGain(gainDb),
    limit,
    ceiling: dbToGain(peak),
    lookMs,
    releaseMs,
  });
  const pieces = channels.map((): SampleChannel[] => []);
  try {
    for (let start = 0; start < total; start += pieceFrames) {
      const end = Math.min(total, start + pieceFrames);
      const processed = await measurement.push(channels.map((channel) => channel.toArray(start, end)));
      processed!.forEach((samples, i) => pieces[i].push(SampleChannel.fromSamples(samples)));
      onProgress?.(end / total);
    }
  } catch (error) {
    await measurement.close().catch(() => {});
    throw error;
  }
  const { loudness, latency } = await measurement.close();
  const joined = pieces.map(([first = SampleChannel.empty(), ...others]) => first.concat(...others));
  const aligned = joined.map((channel) => channel.slice(latency, latency + length));
  return { state: { ...state, channels: aligned }, loudness };
}
