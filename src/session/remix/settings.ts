import type { Clip, ClipRemix } from '../records';
import { unstretchedSpan } from '../stretch/settings';
import type { RemixSegments } from './plan';

/** What people choose for a remix. */
export type RemixSettings = Pick<ClipRemix, 'target' | 'edit' | 'balance' | 'maxJump'>;

export const remixDefaults = { edit: 0.5, balance: 0.5, maxJump: 0 } as const;

export const remixCrossfadeSeconds = 0.012;
const shortestTarget = 0.25;

export function isRemixed({ remix }: Clip): boolean {
  return remix !== null && remix.segments.length > 0;
}

/** The music that a clip remixes: where it began when it was first remixed. */
export function remixSpan(clip: Clip): Pick<ClipRemix, 'sourceId' | 'offset' | 'length'> {
  const { sourceId, offset, length } = clip.remix ?? unstretchedSpan(clip);
  return { sourceId, offset: Math.round(offset), length: Math.max(1, Math.round(length)) };
}

/** The clip's settings, or the usual ones, with a change over them. Without a target it stays as long as it is. */
export function remixSettings(clip: Clip, patch: Partial<RemixSettings>, rate: number): RemixSettings {
  const { target, edit, balance, maxJump } = { target: 0, ...remixDefaults, ...clip.remix, ...patch };
  return {
    target: Math.max(Math.round(shortestTarget * rate), Math.round(target > 0 ? target : clip.length)),
    edit: toShare(edit),
    balance: toShare(balance),
    maxJump: Math.max(0, Math.round(maxJump) || 0),
  };
}

function toShare(value: number): number {
  return Math.min(1, Math.max(0, value || 0));
}

/** The id of the source that holds a remix: equal passages of one source share it. */
export function remixSourceKey(sourceId: string, segments: RemixSegments, xfade: number): string {
  return `${sourceId}~remix~${segments.length}~${remixKeyHash([xfade, ...segments.flat()])}`;
}

/** FNV-1a over the numbers as whole 32-bit ones, lowest byte first. */
export function remixKeyHash(numbers: readonly number[]): string {
  let hash = 2166136261;
  for (const number of numbers) {
    const whole = Math.round(number) >>> 0;
    for (let shift = 0; shift < 32; shift += 8) {
      hash = Math.imul(hash ^ ((whole >>> shift) & 255), 16777619) >>> 0;
    }
  }
  return hash.toString(36);
}

/** Where a remixed clip's passages meet, in frames from its beginning. */
export function remixSeamPositions({ remix, offset, length }: Clip): number[] {
  let end = -offset;
  const ends = (remix?.segments ?? []).map(([from, to]) => (end += to - from));
  return ends.slice(0, -1).filter((position) => position > 0 && position < length);
}
