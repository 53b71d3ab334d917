import type { ChannelMask } from '../../audio/edits';
import type { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { UserError } from '../../core/command';
import type { ChannelRoute } from '../../engine/mix/chain';
import { makeChainEntry } from '../chain-entry';
import { routeChannelMask, routeInputs, routeOutputs, routeUsedOutputs } from '../channel-route';
import type { EffectDefinition, EffectDocument } from '../definition';
import type { EffectValues } from '../params';
import { effectTail, isRealtime } from '../registry';
import { normalizeValues } from '../values';
import { applyChain } from './apply-chain';
import type { RangeOptions } from './run-on-range';
import { runProcess } from './run-process';
import { addEffectMarkers, spliceRendered } from './splice';

export interface RenderEffectOptions<Values = EffectValues> extends Omit<RangeOptions, 'selected'> {
  readonly def: EffectDefinition<Values>;
  /** Missing values get their defaults. */
  readonly values?: Partial<NoInfer<Values>>;
  readonly state: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask?: ChannelMask;
  readonly route?: ChannelRoute | null;
  /** The length of the crossfades that will be applied at the edges, in frames. */
  readonly smooth?: number;
  /** The document with the noise print or sound model that some effects need. */
  readonly doc?: EffectDocument | null;
}

/**
 * Applies an effect to a range of a file, for effect dialogs, favorites, batches and the Preview Editor. Returns the
 * new state and the new length of the range.
 */
export async function renderEffect<Values extends EffectValues>(
  options: RenderEffectOptions<Values>,
): Promise<{ state: AudioState; length: number }> {
  const { def, state, start, end, route = null } = options;
  const values = normalizeValues(def, options.values);
  const mask = routeChannelMask(route, state.channels.length, options.mask ?? null);
  if (end <= start) throw new UserError('There is no audio to process.');
  const work = { ...options, route, values, mask };
  if (def.run) return renderProcess(work);
  if (!isRealtime(def)) throw new UserError(`${def.name} cannot be applied yet.`);
  return renderKernel(work);
}

type RenderWork = RenderEffectOptions & {
  readonly values: EffectValues;
  readonly mask: ChannelMask;
  readonly route: ChannelRoute | null;
};

async function renderProcess({ def, values, state, start, end, mask, route, doc, ...options }: RenderWork) {
  const context = Math.round(def.contextFrames?.(values, state.sampleRate) ?? 0);
  const first = Math.max(0, start - context);
  const range = state.channels.map((channel) => channel.slice(first, end + context));
  const processed = await runProcess(def, routeInputs(range, route), state.sampleRate, {
    ...options,
    values,
    doc,
    selected: routeUsedOutputs(route, range.length, mask),
  });
  const made = routeOutputs(processed.channels, range, route);
  // Effects with context keep the length.
  const withoutContext = (channel: SampleChannel) =>
    context > 0 ? channel.slice(start - first, end - first) : channel;
  const channels = made.map(withoutContext);
  const unchanged = made.every(
    (channel, c) =>
      channel === range[c] ||
      mask?.[c] === false ||
      (context > 0 && hasSameSamples(channels[c], withoutContext(range[c]))),
  );
  const spliced = unchanged ? state : spliceRendered(state, start, end, channels, mask, processed);
  const { length } = channels.at(mask?.indexOf(true) ?? 0)!;
  return { state: addEffectMarkers(spliced, start, processed.markers), length };
}

function hasSameSamples(channel: SampleChannel, other: SampleChannel): boolean {
  let isSame = true;
  channel.forEachRun(0, channel.length, (samples, frame) => {
    if (!isSame) return;
    const others = other.toArray(frame, frame + samples.length);
    isSame = samples.every((sample, i) => sample === others[i]);
  });
  return isSame;
}

async function renderKernel({ def, values, state, start, end, mask, route, doc, ...options }: RenderWork) {
  const { channels, sampleRate: rate } = state;
  const tail = effectTail(def, values, rate);
  const entry = makeChainEntry(def, values, {
    key: 'apply',
    doc,
    rate,
    route: channels.length === 2 ? route : null,
    channels: channels.length,
  });
  const range = { start, end, tail, selected: mask };
  const rendered = await applyChain(channels, rate, { fx: [entry] }, { ...options, ...range });
  return { state: spliceRendered(state, start, end, rendered, mask, { tail }), length: end - start };
}
