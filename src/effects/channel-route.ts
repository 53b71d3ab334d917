import { SampleChannel } from '../audio/samples';
import { type ChannelRoute, sameRoute } from '../engine/mix/chain';

/** Connects left to left and right to right. */
export const identityRoute: Readonly<ChannelRoute> = { in: [0, 1], out: [0, 1] };

/** Short names for the channels of a file. */
export function channelLabels(count: number): string[] {
  if (count <= 1) return ['M'];
  return count === 2 ? ['L', 'R'] : Array.from({ length: count }, (_, i) => String(i + 1));
}

/** The summary beside the routing control, such as "In: R, L | Out: L, R". */
export function routeText(route: ChannelRoute | null = null, count = 2): string {
  const { in: inputs, out } = route ?? identityRoute;
  if (count < 2) return `In: M | Out: ${out[0] === -1 ? 'None' : 'M'}`;
  const labels = channelLabels(count);
  const written = labels.filter((_, channel) => channel < 2 && out[channel] !== -1);
  const read = inputs.map((channel) => labels[channel] ?? '-');
  return `In: ${read.join(', ')} | Out: ${written.join(', ') || 'None'}`;
}

/** The channels that are written when an effect is applied. Null: all. */
export function routeChannelMask(
  route: ChannelRoute | null,
  count: number,
  mask: readonly boolean[] | null,
): readonly boolean[] | null {
  if (!route || count < 2) return mask;
  const written = Array.from({ length: count }, (_, c) =>
    c < 2 ? route.out[c] !== -1 : mask?.[c] !== false,
  );
  return written.every(Boolean) ? null : written;
}

/** The outputs of the effect that are written to a channel. Null: all. */
export function routeUsedOutputs(
  route: ChannelRoute | null,
  count: number,
  mask: readonly boolean[] | null,
): readonly boolean[] | null {
  if (!route || count < 2) return mask;
  return Array.from({ length: count }, (_, c) => (c < 2 ? route.out.includes(c) : mask?.[c] !== false));
}

/** Returns the inputs of the effect: the two channels that the route selects, followed by any further channels. */
export function routeInputs(channels: readonly SampleChannel[], route: ChannelRoute | null): SampleChannel[] {
  if (!route || channels.length < 2) return [...channels];
  const silence = () => SampleChannel.silence(channels[0].length);
  return [...route.in.map((source) => channels[source] ?? silence()), ...channels.slice(2)];
}

/** Returns the resulting channels: for each the output that the route assigns, or else its original audio. */
export function routeOutputs(
  processed: readonly SampleChannel[],
  unprocessed: readonly SampleChannel[],
  route: ChannelRoute | null,
): SampleChannel[] {
  if (!route || unprocessed.length < 2) return [...processed];
  return unprocessed.map((old, channel) => {
    const output = channel < 2 ? route.out[channel] : channel;
    return output === -1 ? old : (processed[output] ?? processed.at(-1) ?? old);
  });
}

/** The last route of each effect by its id, until the page closes. */
const lastRoutes = new Map<string, ChannelRoute>();

/**
 * Remembers a route as the effect's default. Ignored if some channels are off, since the route then depends on them.
 */
export function rememberRoute(
  effectId: string,
  route: ChannelRoute,
  mask: readonly boolean[] | null = null,
): void {
  if (mask) return;
  if (sameRoute(route, identityRoute)) lastRoutes.delete(effectId);
  else lastRoutes.set(effectId, structuredClone(route));
}

/** The initial route on a stereo file: the one last used or, if a channel is off, the identity for the enabled ones. */
export function initialRoute(effectId: string, mask: readonly boolean[] | null = null): ChannelRoute {
  return identityRouteFor(mask) ?? structuredClone(lastRoutes.get(effectId) ?? identityRoute);
}

/** The identity route for the channels that are on. Null: all are on. */
export function identityRouteFor(mask: readonly boolean[] | null): ChannelRoute | null {
  if (!mask) return null;
  const [first, second, ...others] = mask.map((on, channel) => (on ? channel : -1));
  return { in: [0, 1], out: [first, second, ...others] };
}
