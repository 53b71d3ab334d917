import { SampleChannel } from '../../src/audio/samples';
import type { AudioState } from '../../src/audio/state';
import { renderEffect } from '../../src/effects/apply/render-effect';
import { getEffect } from '../../src/effects/registry';

const sampleRate = 48000;
const length = 3600 * sampleRate;

export interface ApplySpeed {
  /** Seconds by the effect's name. */
  effects: Record<string, number>;
  /** Seconds from the click on Cancel to the end of the work. */
  cancelling: number;
  /** Seconds to copy all samples to new memory, which a result needs, too. */
  copying: number;
}

/** Measures effects on an hour of stereo. */
export async function run(): Promise<ApplySpeed> {
  const tone = Float32Array.from({ length: sampleRate }, (_, i) => Math.sin(i / 9) / 2);
  const second = (index: number) => (index % 4 === 3 ? new Float32Array(sampleRate) : tone.slice());
  const channels = [0, 1].map(() => {
    const seconds = Array.from({ length: 3600 }, (_, index) => SampleChannel.fromSamples(second(index)));
    return SampleChannel.empty().concat(...seconds);
  });
  const state: AudioState = { sampleRate, channels, markers: [], meta: {} };
  const apply = (id: string, signal?: AbortSignal, onProgress?: () => void) =>
    renderEffect({ def: getEffect(id)!, state, start: 0, end: length, signal, onProgress });

  const effects: Record<string, number> = {};
  for (const id of ['amplify', 'normalize', 'deleteSilence']) {
    effects[getEffect(id)!.name] = await secondsOf(() => apply(id));
  }
  const cancelling = new AbortController();
  let cancelled = 0;
  await apply('amplify', cancelling.signal, () => {
    cancelled ||= performance.now();
    cancelling.abort();
  }).catch(() => {});
  return {
    effects,
    cancelling: (performance.now() - cancelled) / 1000,
    copying: await secondsOf(async () => channels.map((channel) => channel.toArray())),
  };
}

async function secondsOf(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return (performance.now() - start) / 1000;
}
