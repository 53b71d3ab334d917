import type { Clip, ClipRemix } from '../records';
import { unstretchedSpan } from '../stretch/settings';
import type { RemixSegments } from './plan';

/** The settings of a remix that users can change. */
export type RemixSettings = Pick<ClipRemix, 'target' | 'edit' | 'balance' | 'maxJump'>;

export const remixDefaults = { edit: 0.5, balance: 0.5, maxJump: 0 } as const;

export const remixCrossfadeSeconds = 0.012;
const minTargetSeconds = 0.25;

export function isRemixed({ remix }: Clip): boolean {
  return remix !== null && remix.segments.length > 0;
}

/** The range of the original music of a clip, as it was before its first remix. */
export function remixSpan(clip: Clip): Pick<ClipRemix, 'sourceId' | 'offset' | 'length'> {
  const { sourceId, offset, length } = clip.remix ?? unstretchedSpan(clip);
  return { sourceId, offset: Math.round(offset), length: Math.max(1, Math.round(length)) };
}

/** The remix settings of a clip, or the defaults, with changes. Default target: the current length. */
export function remixSettings(clip: Clip, patch: Partial<RemixSettings>, rate: number): RemixSettings {
  const { target, edit, balance, maxJump } = { target: 0, ...remixDefaults, ...clip.remix, ...patch };
  return {
    target: Math.max(Math.round(minTargetSeconds * rate), Math.round(target > 0 ? target : clip.length)),
    edit: clampToUnit(edit),
    balance: clampToUnit(balance),
    maxJump: Math.max(0, Math.round(maxJump) || 0),
  };
}

function clampToUnit(value: number): number {
  return Math.min(1, Math.max(0, value || 0));
}

/** The id of the source for a remix. Remixes of one source with the same segments share it. */
export function remixSourceKey(sourceId: string, segments: RemixSegments, xfade: number): string {
  return `${sourceId}~remix~${segments.length}~${remixKeyHash([xfade, ...segments.flat()])}`;
}

/** An FNV-1a hash of numbers as 32-bit integers in little-endian order. */
export function remixKeyHash(numbers: readonly number[]): string {
  let hash = 2166136261;
  for (const number of numbers) {
    const integer = Math.round(number) >>> 0;
    for (let shift = 0; shift < 32; shift += 8) {
      hash = Math.imul(hash ^ ((integer >>> shift) & 255), 16777619) >>> 0;
    }
  }
  return hash.toString(36);
}

/** The joins between segments of a remixed clip, in frames from its start. */
export function remixSeamPositions({ remix, offset, length }: Clip): number[] {
  let end = -offset;
  const ends = (remix?.segments ?? []).map(([from, to]) => (end += to - from));
  return ends.slice(0, -1).filter((position) => position > 0 && position < length);
}
