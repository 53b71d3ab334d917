import { SampleChannel } from '../audio/samples';
import { type ChannelRoute, sameRoute } from '../engine/mix/chain';

/** Left in, left out; right in, right out. */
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

/** The channels that an apply writes. Null stands for all of them. */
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

/** The outputs of the effect that end up in a channel. Null stands for all of them. */
export function routeUsedOutputs(
  route: ChannelRoute | null,
  count: number,
  mask: readonly boolean[] | null,
): readonly boolean[] | null {
  if (!route || count < 2) return mask;
  return Array.from({ length: count }, (_, c) => (c < 2 ? route.out.includes(c) : mask?.[c] !== false));
}

/** What the effect hears: its two inputs as the route names them, then the channels past the second. */
export function routeInputs(channels: readonly SampleChannel[], route: ChannelRoute | null): SampleChannel[] {
  if (!route || channels.length < 2) return [...channels];
  const silence = () => SampleChannel.silence(channels[0].length);
  return [...route.in.map((source) => channels[source] ?? silence()), ...channels.slice(2)];
}

/** What each channel becomes: the output that the route has for it, or its old audio where there is none. */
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

/** For the rest of the run, by the effect's id. */
const lastRoutes = new Map<string, ChannelRoute>();

/**
 * Keeps the route for the next time that the effect is used on all channels. With some of them off, a route says more of
 * them than of the effect.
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

/** How an effect begins on a stereo file: as it was used last or, with a channel off, straight through the other one. */
export function initialRoute(effectId: string, mask: readonly boolean[] | null = null): ChannelRoute {
  return identityRouteFor(mask) ?? structuredClone(lastRoutes.get(effectId) ?? identityRoute);
}

/** Straight through the channels that are on. Null where all of them are. */
export function identityRouteFor(mask: readonly boolean[] | null): ChannelRoute | null {
  if (!mask) return null;
  const [first, second, ...others] = mask.map((on, channel) => (on ? channel : -1));
  return { in: [0, 1], out: [first, second, ...others] };
}
