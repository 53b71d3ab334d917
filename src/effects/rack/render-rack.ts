import type { ChannelMask } from '../../audio/edits';
import type { AudioState } from '../../audio/state';
import { UserError } from '../../core/command';
import { dbToGain } from '../../core/decibels';
import { clamp } from '../../core/numbers';
import type { ChainHost } from '../../engine/mix/graph';
import { applyChain } from '../apply/apply-chain';
import type { RangeOptions } from '../apply/run-on-range';
import { spliceRendered } from '../apply/splice';
import type { EffectDocument } from '../definition';
import { type EffectsRack, rackIsActive } from './rack';
import { gainFx, rackChain, rackTailLatency } from './rack-chain';

export interface RenderRackOptions extends Omit<RangeOptions, 'selected'> {
  readonly rack: EffectsRack;
  readonly state: AudioState;
  readonly start: number;
  readonly end: number;
  readonly mask?: ChannelMask;
  /** The length of the crossfades that will be applied at the edges, in frames. */
  readonly smooth?: number;
  /** The document with the noise print or sound model that some effects need. */
  readonly doc?: EffectDocument | null;
}

/** Renders a range through a rack, as in live playback. Its tail is mixed into the audio after the range. */
export async function renderRack({
  rack,
  state,
  start,
  end,
  mask = null,
  doc,
  ...options
}: RenderRackOptions): Promise<AudioState> {
  if (!rackIsActive(rack)) throw new UserError('The rack has no enabled effects.');
  const { channels, sampleRate: rate } = state;
  const { tail } = rackTailLatency(rack, rate);
  const wet = rackChain(rack, { prefix: 'render', doc, channels: channels.length });
  const output = rack.output === 0 ? [] : [gainFx('render:out', rack.output)];
  const blend = { fxMix: clamp(rack.mix, 0, 1), fxWet: wet.length, fxDry: dbToGain(rack.input) };
  const chain: ChainHost = { fx: [...wet, ...output], ...blend };
  const rendered = await applyChain(channels, rate, chain, { ...options, start, end, tail, selected: mask });
  return spliceRendered(state, start, end, rendered, mask, { tail });
}
