import { isRecord } from '../../core/setting-validators';
import type { EffectValues } from '../../effects/params';
import type { ChannelRoute } from '../../engine/mix/chain';

/** The selection of a recorded step. */
export interface StepSelection {
  /** In frames of a file with `length` frames and the sample rate `rate`. */
  readonly start: number;
  readonly end: number;
  readonly length: number;
  readonly rate: number;
  /** Whether the range keeps its relative position in other files, or its time. */
  readonly mode: 'relative' | 'absolute';
}

interface WithChannels {
  /** The processed channels, with a flag for each. Default: the enabled ones. */
  readonly channels?: readonly boolean[];
}

export interface EffectAction extends WithChannels {
  readonly type: 'effect';
  readonly effect: string;
  readonly values: EffectValues;
  /** The channel routing. Default: none. */
  readonly route?: ChannelRoute;
}

export interface CommandAction extends WithChannels {
  readonly type: 'command';
  readonly command: string;
  readonly args?: Readonly<Record<string, unknown>>;
}

/** `select` is null for the current selection. */
export type FavoriteStep = (EffectAction | CommandAction) & { readonly select: StepSelection | null };

export type FavoriteAction =
  EffectAction | CommandAction | { readonly type: 'sequence'; readonly steps: readonly FavoriteStep[] };

/** A named action on the active file. */
export interface Favorite {
  readonly id: string;
  readonly name: string;
  /** Such as "Mod+Shift+K". Empty: none. */
  readonly shortcut: string;
  readonly action: FavoriteAction;
}

/** Validates a stored favorite. Returns undefined if it is invalid. */
export function readFavorite(stored: unknown): Favorite | undefined {
  if (!isRecord(stored)) return undefined;
  const { id, name, shortcut = '' } = stored;
  const action = readAction(stored.action);
  if (typeof id !== 'string' || !id || typeof name !== 'string' || typeof shortcut !== 'string' || !action) {
    return undefined;
  }
  return { id, name, shortcut, action };
}

function readAction(stored: unknown): FavoriteAction | undefined {
  if (!isRecord(stored)) return undefined;
  if (stored.type !== 'sequence') return readSingle(stored);
  if (!Array.isArray(stored.steps)) return undefined;
  const steps = stored.steps.map(readStep);
  return steps.every((step) => step !== undefined) ? { type: 'sequence', steps } : undefined;
}

function readSingle({ type, effect, values, route, command, args, channels }: Record<string, unknown>) {
  const channelField = isListOf(channels, [true, false]) ? { channels } : {};
  if (type === 'effect' && typeof effect === 'string') {
    const routeField = isRoute(route) ? { route } : {};
    return { type, effect, values: isRecord(values) ? values : {}, ...routeField, ...channelField } as const;
  }
  if (type === 'command' && typeof command === 'string') {
    return { type, command, ...(isRecord(args) ? { args } : {}), ...channelField } as const;
  }
  return undefined;
}

function isRoute(stored: unknown): stored is ChannelRoute {
  if (!isRecord(stored)) return false;
  return [stored.in, stored.out].every((ends) => isListOf(ends, [-1, 0, 1]) && ends.length === 2);
}

function isListOf<Item>(stored: unknown, items: readonly Item[]): stored is Item[] {
  return Array.isArray(stored) && stored.every((item) => items.includes(item));
}

function readStep(stored: unknown): FavoriteStep | undefined {
  const action = isRecord(stored) ? readSingle(stored) : undefined;
  return action && { ...action, select: readSelection((stored as { select?: unknown }).select) };
}

function readSelection(stored: unknown): StepSelection | null {
  if (!isRecord(stored)) return null;
  const { start, end, length, rate, mode } = stored;
  const numbers = [start, end, length, rate].every(Number.isFinite) && Number(rate) > 0;
  return numbers && (mode === 'relative' || mode === 'absolute')
    ? (stored as unknown as StepSelection)
    : null;
}

/** Converts recorded steps to an action: a single step needs no sequence. */
export function stepsToAction(steps: readonly FavoriteStep[]): FavoriteAction {
  if (steps.length > 1) return { type: 'sequence', steps };
  const { select: _, ...action } = steps[0];
  return action;
}

/** Whether two actions are equal. Sequences are never considered equal. */
export function sameFavoriteAction(a: FavoriteAction, b: FavoriteAction): boolean {
  const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  if (a.type === 'sequence' || b.type === 'sequence' || !same(a.channels, b.channels)) return false;
  if (a.type === 'effect' && b.type === 'effect') {
    return a.effect === b.effect && same(a.values, b.values) && same(a.route, b.route);
  }
  return (
    a.type === 'command' &&
    b.type === 'command' &&
    a.command === b.command &&
    same(a.args ?? null, b.args ?? null)
  );
}

/** Converts the range of a step to the frames of a file. Null: the current selection. */
export function resolveStepSelection(
  select: StepSelection | null,
  length: number,
  rate: number,
): [start: number, end: number] | null {
  if (!select) return null;
  const share = select.length > 0 ? length / select.length : 0;
  const scale = select.mode === 'absolute' ? rate / select.rate : share;
  const start = Math.min(length, Math.max(0, Math.round(select.start * scale)));
  return [start, Math.min(length, Math.max(start, Math.round(select.end * scale)))];
}
