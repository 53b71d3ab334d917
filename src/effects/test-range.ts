import { makeDsp } from '../../tests/built-dsp';
import { SampleChannel } from '../audio/samples';
import { effectParamVector } from './chain-entry';
import type { EffectDefinition, EffectDocument } from './definition';
import type { EffectValues } from './params';
import type { EffectMarker, RangeJob } from './range-job';
import { normalizeValues } from './values';

export const dsp = makeDsp();

interface TestRange extends RangeJob {
  /** The new audio written so far. */
  output(): Float32Array[];
  readonly markers: EffectMarker[];
  readonly progress: number[];
}

/** Creates a range in memory, for processes that otherwise run in a thread. */
export function makeRange(
  channels: readonly Float32Array[],
  { rate = 48000, selected = channels.map(() => true) } = {},
): TestRange {
  const old = channels.map((samples) => SampleChannel.fromSamples(samples));
  const written = channels.map(() => SampleChannel.empty());
  const markers: EffectMarker[] = [];
  const progress: number[] = [];
  return {
    channels: old.map((channel, c) => ({
      selected: selected[c],
      read: async (from, to) => channel.toArray(from, to),
      write: (samples) => {
        written[c] = written[c].concat(SampleChannel.fromSamples(samples.slice()));
      },
      transfer: (samples) => {
        written[c] = written[c].concat(
          SampleChannel.fromSamples(structuredClone(samples, { transfer: [samples.buffer] })),
        );
      },
      keep: (from, to) => {
        written[c] = written[c].concat(channel.slice(from, to));
      },
    })),
    length: channels[0].length,
    rate,
    dsp,
    onProgress: (fraction) => progress.push(fraction),
    addMarker: (marker) => markers.push(marker),
    output: () => written.map((channel) => channel.toArray()),
    markers,
    progress,
  };
}

/** Runs the process of an effect on audio in memory. */
export async function runOver(
  definition: EffectDefinition,
  channels: readonly Float32Array[],
  values: EffectValues = {},
  { doc = null, ...options }: { doc?: EffectDocument | null; rate?: number; selected?: boolean[] } = {},
) {
  const range = makeRange(channels, options);
  const complete = normalizeValues(definition, values);
  await definition.run!({
    ...range,
    values: complete,
    params: effectParamVector(definition, complete),
    extra: definition.context?.(doc),
  });
  return { channels: range.output(), markers: range.markers, progress: range.progress };
}
