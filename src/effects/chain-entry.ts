import { type ChainEntry, type ChannelRoute, sameRoute } from '../engine/mix/chain';
import { identityRoute } from './channel-route';
import type { EffectDefinition, EffectDocument } from './definition';
import type { EffectValues } from './params';
import { normalizeValues } from './values';

export interface ChainEntryOptions {
  /** Identifies the running instance across successive graphs. Default: the effect's id. */
  key?: string;
  enabled?: boolean;
  mix?: number;
  /** The document that provides a noise print or a sound model. */
  doc?: EffectDocument | null;
  rate?: number;
  route?: ChannelRoute | null;
  /** 6 in a 5.1 chain. Effects without surround support stay at two. */
  channels?: number;
}

/** Converts an effect and its values to an entry of the engine's chain. */
export function makeChainEntry<Values extends EffectValues>(
  definition: EffectDefinition<Values>,
  values: Partial<NoInfer<Values>>,
  options: ChainEntryOptions = {},
): ChainEntry {
  const { key = definition.id, enabled = true, mix = 1, doc = null, route, channels } = options;
  if (definition.kind === null) throw new Error(`${definition.name} cannot run in a chain.`);
  const entry: ChainEntry = {
    key,
    kind: definition.kind,
    params: effectParamVector(definition, values),
    enabled,
    mix,
  };
  if (channels === 6 && definition.surround) entry.channels = 6;
  if (route && !sameRoute(route, identityRoute)) entry.route = structuredClone(route);
  if (definition.readout) entry.readout = true;
  const rate = options.rate ?? doc?.sampleRate ?? 48000;
  const complete = normalizeValues(definition, values);
  if (definition.preRoll) entry.preRoll = Math.round(definition.preRoll(complete, rate));
  if (definition.contextFrames) {
    entry.contextFrames = Math.round(definition.contextFrames(complete, rate));
  }
  if (definition.data) entry.data = definition.data(complete, { doc, rate });
  return entry;
}

/** Returns one number per parameter, in the kernel's order. Curves and texts are 0: they are sent as data. */
export function effectParamVector({ params }: EffectDefinition, values: EffectValues): number[] {
  return params.map((param) => {
    const number = Number(values[param.id] ?? param.default);
    return Number.isFinite(number) ? number : 0;
  });
}
