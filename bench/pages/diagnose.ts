import { repairFoundClicks } from '../../src/analysis/diagnostics/found-clicks';
import { scanDiagnostic } from '../../src/analysis/diagnostics/scan';
import { SampleChannel } from '../../src/audio/samples';
import type { AudioState } from '../../src/audio/state';
import { declicker } from '../../src/effects/catalogue/click-repair';
import { declickerSearch } from '../../src/effects/declick/click-search';
import { getEffect } from '../../src/effects/registry';
import { normalizeValues } from '../../src/effects/values';

const rate = 48000;
const length = 3600 * rate;

export interface DiagnosticsSpeed {
  /** Seconds by the effect's name. */
  scans: Record<string, number>;
  clicks: number;
  /** Seconds to repair them all. */
  repair: number;
}

/** Measures diagnostics scans over an hour of stereo, and the repair of its clicks. */
export async function run(): Promise<DiagnosticsSpeed> {
  const samples = makeRecord();
  const minutes = Array.from({ length: 60 }, () => SampleChannel.fromSamples(samples.slice()));
  const channel = SampleChannel.empty().concat(...minutes);
  const state: AudioState = { sampleRate: rate, channels: [channel, channel], markers: [], meta: {} };

  const scans: Record<string, number> = {};
  let problems: Awaited<ReturnType<typeof scanDiagnostic>>['problems'] = [];
  for (const effect of ['declipper', 'deleteSilence', 'declicker']) {
    const definition = getEffect(effect)!;
    const start = performance.now();
    const { channels } = state;
    const values = normalizeValues(definition, {});
    ({ problems } = await scanDiagnostic({ effect, values, channels, rate, start: 0, end: length }));
    scans[definition.name] = (performance.now() - start) / 1000;
  }
  const start = performance.now();
  const values = normalizeValues(declicker, {});
  const options = {
    effect: 'declicker',
    values,
    search: declickerSearch(values),
    range: [0, length],
  } as const;
  await repairFoundClicks(state, problems, options, {});
  return { scans, clicks: problems.length, repair: (performance.now() - start) / 1000 };
}

/** Creates a minute of tones and quiet noise, with three clicks per second. */
function makeRecord(): Float32Array<ArrayBuffer> {
  let noise = 0;
  const samples = Float32Array.from({ length: 60 * rate }, (_, i) => {
    noise = 0.9 * noise + 0.001 * (Math.random() - 0.5);
    return 0.3 * Math.sin(i / 50) + 0.2 * Math.sin(i / 9) + noise;
  });
  for (let at = 5000; at < samples.length - 9; at += rate / 3) {
    for (let i = 0; i < 5; i++) samples[at + i] += i % 2 ? 0.4 : -0.4;
  }
  return samples;
}
