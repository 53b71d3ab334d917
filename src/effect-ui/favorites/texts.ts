/*
 * Turns favorites and their steps into text for display: a line for the action, the cells of a
 * step's selection, and rows of settings. Names are looked up in the effect registry and the app's
 * commands at each call, so an effect that is missing still gets a text.
 */
import type { App } from '../../core/app';
import { channelLabels } from '../../effects/channel-route';
import { formatParam } from '../../effects/param-text';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import type { CommandAction, EffectAction, Favorite, FavoriteStep } from './favorite';

/** The channels of an action, if it doesn't use the enabled ones. */
function channelsText({ channels }: EffectAction | CommandAction): string {
  if (!channels) return '';
  const labels = channelLabels(channels.length);
  // Keeps the labels of the channels whose flag is set: [true, false] gives the first label only.
  return ` (${labels.filter((_, channel) => channels[channel]).join(', ')})`;
}

const effectName = (id: string) => getEffect(id)?.name ?? `${id} (not available)`;

/** Describes the action of a favorite in a line. */
export function favoriteActionText(app: App, { action }: Favorite): string {
  if (action.type === 'effect') return effectName(action.effect) + channelsText(action);
  if (action.type === 'command') return app.commands.label(action.command) + channelsText(action);
  return `${action.steps.length} steps: ${action.steps.map((step) => stepText(app, step)).join(', ')}`;
}

export function stepText(app: App, step: FavoriteStep): string {
  return actionText(app, step) + channelsText(step);
}

function actionText(app: App, step: FavoriteStep): string {
  if (step.type === 'effect') return effectName(step.effect);
  const { command, args = {} } = step;
  const label = app.commands.label(command).replace(/\.\.\.$/, '');
  // Shows the duration that was recorded: with the label "Silence..." and 1.5 seconds, the text is
  // "Insert Silence (1.500 s)". A label that already starts with "Insert" doesn't get it twice.
  if (command === 'edit.insertSilence' && args.seconds !== undefined) {
    return `Insert ${label.replace(/^Insert /, '')} (${Number(args.seconds).toFixed(3)} s)`;
  }
  return command === 'fx.normalizePeak' && args.peak !== undefined ? `${label} (${args.peak} dB)` : label;
}

/** Describes the selection of a step: its kind, start and end. */
export function stepSelectionText(
  app: App,
  { select }: FavoriteStep,
): [kind: string, start: string, end: string] {
  if (!select) return ['Current', '', ''];
  const { start, end, length, rate, mode } = select;
  const isPoint = start === end;
  // Relative positions are a share of the length at recording, so frame 500 of 2000 is "25.0%".
  // The minimum of 1 avoids a division by zero for an empty file.
  const text = (frame: number) =>
    mode === 'absolute'
      ? app.formatTime(frame, rate)
      : `${((100 * frame) / Math.max(1, length)).toFixed(1)}%`;
  const kinds = {
    absolute: ['Time range', 'Playhead (time)'],
    relative: ['Relative range', 'Playhead (relative)'],
  };
  // A selection without length is a playhead position: it takes the second name of its mode and
  // has no end.
  return [kinds[mode][Number(isPoint)], text(start), isPoint ? '' : text(end)];
}

/** The settings of a favorite, with their labels. */
export function favoriteSettingsRows({ action }: Favorite): [label: string, value: string][] {
  if (action.type === 'effect') {
    const def = getEffect(action.effect);
    // Without the definition there are no labels or formats, so an unknown effect has no rows.
    if (!def) return [];
    const values = normalizeValues(def, action.values);
    return def.params
      .filter(({ label }) => label)
      .map((param) => [param.label, formatParam(param, values[param.id] as never)]);
  }
  if (action.type === 'sequence') return [];
  return Object.entries(action.args ?? {}).map(([key, value]) => {
    // Makes a label from the argument's key: "fadeLength" becomes "fade Length", then "Fade
    // Length". A number whose key contains peak, gain or db is shown in decibels, so a peak of -3
    // gives "-3 dB".
    const words = key.replace(/[A-Z]/g, ' $&');
    const isLevel = typeof value === 'number' && /peak|gain|db/i.test(key);
    return [words[0].toUpperCase() + words.slice(1), isLevel ? `${value} dB` : String(value)];
  });
}
