import { buildElement } from '../../core/ui/element';
import { wouldFeedBack } from '../../session/edits/routing';
import type { SessionState, Track } from '../../session/records';

export type MenuOption = readonly [value: string, label: string, title?: string];

/** Creates a select element for a setting of a track, such as its output or its automation mode. */
export function createTrackMenu(
  label: string,
  title: string,
  choose: (value: string) => void,
): HTMLSelectElement {
  const menu = buildElement('select.track-menu', { 'aria-label': label, title });
  menu.addEventListener('change', () => choose(menu.value));
  return menu;
}

const optionKeys = new WeakMap<HTMLSelectElement, string>();

/** Updates the options of a menu. Unchanged options are kept, since the menu may be open. */
export function setMenuOptions(
  menu: HTMLSelectElement,
  options: readonly MenuOption[],
  value: string | null,
): void {
  const key = JSON.stringify(options);
  if (optionKeys.get(menu) !== key) {
    optionKeys.set(menu, key);
    menu.replaceChildren(
      ...options.map(([option, label, title]) => buildElement('option', { value: option, title }, label)),
    );
  }
  if (menu.value !== value) menu.value = value ?? '';
}

/** Returns the buses to which a track can be routed without feedback. `current` is always included. */
export function reachableBuses(
  state: SessionState,
  track: Track,
  current?: string | null,
): [id: string, name: string][] {
  return state.tracks
    .filter(({ id, type }) => type === 'bus' && id !== track.id)
    .filter(({ id }) => id === current || !wouldFeedBack(state, track.id, id))
    .map(({ id, name }) => [id, name]);
}

/** Returns a key that changes with the buses and their routing, on which the menus of all tracks depend. */
export function busRoutingKey({ tracks }: SessionState): string {
  const buses = tracks.filter(({ type }) => type === 'bus');
  return JSON.stringify(
    buses.map(({ id, name, output, sends }) => [id, name, output, ...sends.map(({ target }) => target)]),
  );
}
