import { buildElement } from '../../core/ui/element';
import { wouldFeedBack } from '../../session/edits/routing';
import type { SessionState, Track } from '../../session/records';

export type MenuOption = readonly [value: string, label: string, title?: string];

/** A choice list without a frame, as tracks have them for all that they are connected to. */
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

/** Shows these options, and leaves a menu alone that has them already: it may be open. */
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

/** The buses that a track can go to without hearing itself again. `current` is always among them. */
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

/** The same as long as tracks have the same buses to choose from. */
export function busRoutingKey({ tracks }: SessionState): string {
  const buses = tracks.filter(({ type }) => type === 'bus');
  return JSON.stringify(
    buses.map(({ id, name, output, sends }) => [id, name, output, ...sends.map(({ target }) => target)]),
  );
}
