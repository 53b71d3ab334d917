import { dbToGain } from '../../core/decibels';
import { clamp } from '../../core/numbers';
import type { EffectDocument } from '../../effects/definition';
import { type EffectsRack, rackIsActive } from '../../effects/rack/rack';
import { rackChain } from '../../effects/rack/rack-chain';
import type { MixGraph } from '../../engine/mix/graph';

/**
 * Adds the rack to an audio file's track in the graph, after other effects such as a preview. If the mix is below 1, a
 * second track plays the dry signal, and the mixer compensates the latency.
 */
export function addRackToGraph(graph: MixGraph, rack: EffectsRack | undefined, doc: EffectDocument): void {
  const file = graph.tracks.find(({ id }) => id === 'file');
  if (!file || !rackIsActive(rack)) return;
  const { gain, fx = [] } = file;
  const output = gain * dbToGain(rack.output);
  const mix = clamp(rack.mix, 0, 1);
  file.fx = [...fx, ...rackChain(rack, { doc, channels: doc.state?.channels.length })];
  file.gain = output * mix;
  if (mix === 1) return;
  graph.tracks.push({
    ...file,
    id: 'file-dry',
    fx: fx.map((entry) => ({ ...entry, key: `dry:${entry.key}` })),
    gain: output * dbToGain(rack.input) * (1 - mix),
  });
}
