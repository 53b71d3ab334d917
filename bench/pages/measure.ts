import { scanAmplitudeStats } from '../../src/analysis/amplitude/scan';
import { SampleChannel } from '../../src/audio/samples';
import { nextTask } from '../../src/core/yielder';
import { getAnalysisPool } from '../../src/engine/analysis/pool';
import { bestOfAsync } from '../run';

export interface MeasuringTimes {
  /** Milliseconds for all statistics of an hour, and the longest time that the page was blocked. */
  scan: number;
  maxBlockedMs: number;
  /** Milliseconds for only the loudness, in one thread. */
  reference: number;
}

const rate = 48000;
const minute = 60 * rate;

/** Measures an hour of stereo that is loud throughout, so that true peaks can be anywhere. */
export async function run(): Promise<MeasuringTimes> {
  const channels = [0.031, 0.047].map((pitch) => {
    const samples = new Float32Array(10 * minute);
    for (let i = 0; i < samples.length; i++) {
      samples[i] = 0.6 * Math.sin(i * pitch) + 0.3 * Math.sin(i * 0.37) * Math.sin(i / 20_000);
    }
    const tenMinutes = SampleChannel.fromSamples(samples);
    return tenMinutes.concat(...Array<SampleChannel>(5).fill(tenMinutes));
  });
  const scan = () => scanAmplitudeStats(channels, rate, 0, 60 * minute);
  const best = await bestOfAsync(3, scan);
  // In a separate run, since polling takes time itself.
  let maxBlockedMs = 0;
  let done = false;
  const scanning = scan().then(() => {
    done = true;
  });
  for (let last = performance.now(); !done; last = performance.now()) {
    await nextTask();
    maxBlockedMs = Math.max(maxBlockedMs, performance.now() - last);
  }
  await scanning;
  const reference = await bestOfAsync(1, async () => {
    const measurement = await getAnalysisPool().measure({ kind: 'loudness', rate, channels: 2 });
    for (let at = 0; at < 60 * minute; at += 2 ** 18) {
      await measurement.push(
        channels.map((channel) => channel.toArray(at, Math.min(60 * minute, at + 2 ** 18))),
      );
    }
    await measurement.close();
  });
  return { scan: best, maxBlockedMs, reference };
}
