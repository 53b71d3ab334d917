import type { App } from '../app';
import type { CommandArguments } from '../command';
import { defaultShortcuts } from '../keyboard-map';
import { formatShortcut } from '../shortcuts';
import { buildIconButton } from '../ui/icon-button';
import type { IconName } from '../ui/icons';

/** A row of a table of buttons: what it runs, how it looks, what it is called. */
export type ButtonEntry = readonly [command: string, icon: IconName, label: string];

export interface CommandButtonOptions {
  className?: string;
  size?: number;
  /** Default: the label. */
  tooltip?: string;
  args?: CommandArguments;
}

const holdDelayMs = 350;
const holdRepeatMs = 60;

/** The editor's zoom buttons. */
export const zoomButtons: readonly ButtonEntry[] = [
  ['view.zoomInAmp', 'zoom-in-amp', 'Zoom In (Amplitude)'],
  ['view.zoomOutAmp', 'zoom-out-amp', 'Zoom Out (Amplitude)'],
  ['view.zoomInTime', 'zoom-in-time', 'Zoom In (Time)'],
  ['view.zoomOutTime', 'zoom-out-time', 'Zoom Out (Time)'],
  ['view.zoomFull', 'zoom-full', 'Zoom Out Full (All Axes)'],
  ['view.zoomInPoint', 'zoom-in-point', 'Zoom In at In Point'],
  ['view.zoomOutPoint', 'zoom-out-point', 'Zoom In at Out Point'],
  ['view.zoomSelection', 'zoom-selection', 'Zoom to Selection'],
  ['view.zoomResetTime', 'zoom-reset', 'Zoom Reset (Time)'],
  ['view.zoomInTrack', 'zoom-in-track', 'Zoom In Full (Selected Track)'],
];

/** An icon button that runs a command. Its state follows the command by `refreshCommandButtons`. */
export function commandButton(
  app: App,
  command: string,
  icon: IconName,
  label: string,
  { className, size = 16, tooltip = label, args }: CommandButtonOptions = {},
): HTMLButtonElement {
  const button = buildIconButton(icon, label, {
    size,
    title: tooltip,
    dataset: { command, tooltip },
    onclick: () => app.commands.run(command, args),
  });
  if (className) button.classList.add(...className.split(' '));
  showKey(app, button);
  return button;
}

/** The commands by the key that each has unless the user gives it another one. */
const usualKeys = new Map(
  Array.from(defaultShortcuts, ([id, [key]]) => [formatShortcut(key, false), id] as const),
);

/**
 * Keeps a tooltip true that ends with a key, such as "Play (Space)": once the user has given other keys to the command of
 * that key, the first of those stands there.
 */
export function showKey({ commands }: App, button: HTMLElement): void {
  const { tooltip = '' } = button.dataset;
  const [, name, usual] = /^(.+) \((.+)\)$/.exec(tooltip) ?? [];
  const command = usualKeys.get(usual);
  if (!command) return;
  const key = commands.shortcutLabel(command);
  const now = key ? `${name} (${key})` : name;
  const title = commands.overrides.has(command) ? now : tooltip;
  if (button.title === title) return;
  if (button.ariaLabel === button.title) button.ariaLabel = title;
  button.title = title;
}

export function commandButtonRow(
  app: App,
  table: readonly ButtonEntry[] = zoomButtons,
  options: CommandButtonOptions = {},
) {
  const list = table.map(([command, icon, label]) => commandButton(app, command, icon, label, options));
  return { list, update: () => refreshCommandButtons(app, list, { pressed: false }) };
}

/** Hides buttons of unknown commands, disables those of disabled ones, and shows which are on, and their keys. */
export function refreshCommandButtons(
  app: App,
  buttons: Iterable<HTMLButtonElement>,
  { pressed = true } = {},
): void {
  for (const button of buttons) {
    const id = button.dataset.command!;
    const command = app.commands.get(id);
    button.hidden = !command;
    if (!command) continue;
    showKey(app, button);
    button.disabled = !app.commands.isEnabled(id);
    if (pressed && command.checked) setPressed(button, app.commands.isChecked(id));
  }
}

export function setPressed(button: HTMLElement, pressed: boolean): void {
  button.setAttribute('aria-pressed', String(pressed));
}

/** Runs the button's command again and again, in small steps, for as long as it is held. */
export function holdToRepeat(app: App, button: HTMLButtonElement, command: string): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const repeat = () => {
    app.commands.run(command, { shuttle: true });
    timer = setTimeout(repeat, holdRepeatMs);
  };
  const release = () => clearTimeout(timer);
  button.addEventListener('pointerdown', ({ button: pressed }) => {
    release();
    if (pressed === 0) timer = setTimeout(repeat, holdDelayMs);
  });
  for (const event of ['pointerup', 'pointerleave', 'pointercancel']) button.addEventListener(event, release);
}
