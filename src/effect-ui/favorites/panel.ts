import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { pluralize } from '../../core/pluralize';
import { setPressed } from '../../core/shell/command-buttons';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { ignoreWhileRunning } from '../../core/ui/ignore-while-running';
import { announce } from '../../core/ui/toast';
import { getEffect } from '../../effects/registry';
import type { Favorite } from './favorite';
import './panel.css';
import { favoriteProblem, runFavorite, stepProblem } from './run-favorite';
import { favoriteCommand } from './shortcut-field';
import { deleteFavorite, listFavorites, moveFavorite } from './store';
import { favoriteActionText, favoriteSettingsRows, stepSelectionText, stepText } from './texts';

const recordLabel = 'Record a favorite: captures the effects and edits you apply until you stop';

/** The panel with the list of favorites, and the details of the selected one. */
export function createFavoritesPanel(app: App): PanelInstance {
  const { prefs } = app;
  let favorites: readonly Favorite[] = [];
  let selected: string | null = null;
  const current = () => favorites.find(({ id }) => id === selected);
  const dialogs = () => import('./dialogs');

  const record = buildIconButton('transport-record', recordLabel, {
    class: 'icon-button record-button',
    onclick: () => app.commands.run(app.favorites!.recording ? 'fav.recordStop' : 'fav.recordStart'),
  });
  const apply = buildIconButton('transport-play', 'Apply favorite', { onclick: run });
  const add = buildIconButton('plus', 'New favorite', { onclick: () => app.commands.run('fav.add') });
  const edit = buildIconButton('pencil', 'Edit favorite', { onclick: ignoreWhileRunning(change) });
  const remove = buildIconButton('trash-2', 'Delete favorite', {
    onclick: ignoreWhileRunning(deleteSelected),
  });
  const body = buildElement('tbody');
  const headings = ['Favorite Name', 'Shortcut'].map((title) => buildElement('th', { scope: 'col' }, title));
  const table = buildElement(
    'table.table',
    { role: 'grid', 'aria-label': 'Favorites' },
    buildElement('thead', buildElement('tr', headings)),
    body,
  );
  const details = buildElement('div.details', { 'aria-live': 'polite' });
  const progress = buildElement('div.recorded', { role: 'status' });
  const el = buildElement(
    'div.favorites-panel',
    buildElement('div.toolbar', record, apply, buildElement('span.separator'), add, edit, remove),
    buildElement('div.parts', buildElement('div.list-part', table), details),
    progress,
  );

  async function run(): Promise<void> {
    const favorite = current();
    if (favorite) await runFavorite(app, favorite);
  }

  async function change(): Promise<void> {
    const favorite = current();
    if (favorite) await (await dialogs()).editFavoriteDialog(app, favorite);
  }

  async function deleteSelected(): Promise<void> {
    const favorite = current();
    const index = favorites.findIndex(({ id }) => id === selected);
    if (!favorite || !(await (await dialogs()).confirmDeletion(favorite))) return;
    deleteFavorite(prefs, favorite.id);
    const remaining = listFavorites(prefs);
    selected = (remaining[index] ?? remaining.at(-1))?.id ?? null;
    announce(`Favorite ${favorite.name} deleted`);
  }

  function select(id: string): void {
    selected = id;
    draw();
  }

  function focusSelected(): void {
    requestAnimationFrame(() => body.querySelector<HTMLElement>('[tabindex="0"]')?.focus());
  }

  body.addEventListener('click', (event) => {
    const { id } = (event.target as Element).closest<HTMLElement>('tr')?.dataset ?? {};
    if (id && id !== selected) select(id);
  });
  body.addEventListener('dblclick', () => void run());
  body.addEventListener('keydown', (event) => {
    const step = ({ ArrowDown: 1, ArrowUp: -1 } as const)[event.key];
    const index = favorites.findIndex(({ id }) => id === selected);
    if (event.key === 'Enter') void run();
    else if (event.key === 'F2') edit.click();
    else if (event.key === 'Delete' || event.key === 'Backspace') remove.click();
    else if (step && event.altKey) moveFavorite(prefs, selected!, step);
    else if (step) select((favorites[index + step] ?? favorites[index]).id);
    else return;
    event.preventDefault();
    event.stopPropagation();
    if (!['F2', 'Delete', 'Backspace'].includes(event.key)) focusSelected();
  });

  function buildRow(favorite: Favorite): HTMLElement {
    const { id, name, action } = favorite;
    const shortcut = app.commands.shortcutLabel(favoriteCommand(id));
    const icon = { effect: 'fx', sequence: 'list-ordered', command: 'star' }[action.type];
    const problem = favoriteProblem(app, favorite);
    const isSelected = id === selected;
    return buildElement(
      'tr',
      {
        class: isMissing(app, favorite) ? 'unavailable' : '',
        tabindex: isSelected ? 0 : -1,
        'aria-selected': String(isSelected),
        title: favoriteActionText(app, favorite) + (problem && `. ${problem}`),
        dataset: { id },
      },
      buildElement('td', createIcon(icon, 14), buildElement('span', { translate: 'no' }, name)),
      buildElement('td', shortcut && buildElement('kbd', shortcut)),
    );
  }

  function draw(): void {
    favorites = listFavorites(prefs);
    if (!current()) selected = favorites[0]?.id ?? null;
    const favorite = current();
    const recording = app.favorites?.recording ?? false;
    const label = recording ? 'Stop recording favorite' : recordLabel;
    setPressed(record, recording);
    record.setAttribute('aria-label', label);
    record.title = label;
    const steps = app.favorites?.recordedSteps().length ?? 0;
    progress.textContent = recording
      ? `Recording: ${pluralize(steps, 'step')} so far. Press Record again to stop and save.`
      : '';
    apply.disabled = !favorite || favoriteProblem(app, favorite) !== '';
    edit.disabled = remove.disabled = !favorite;
    const hadFocus = body.contains(document.activeElement);
    const text = 'No favorites. Press Record, apply effects or edits, then press it again.';
    const emptyRow = buildElement('tr', buildElement('td.empty-state', { colSpan: 2 }, text));
    replaceIfChanged(body, favorites.length > 0 ? favorites.map(buildRow) : [emptyRow]);
    if (hadFocus) body.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
    replaceIfChanged(details, buildDetails(app, favorite));
  }

  const { redraw, ...visibility } = redrawWhileShown(draw);
  for (const event of ['active', 'doc-change', 'favorites'] as const) app.on(event, redraw);
  app.on('prefs', (key) => {
    if (key === 'favorites' || key === 'shortcuts') redraw();
  });
  return { el, ...visibility, focus: focusSelected };
}

/**
 * Replaces the children of an element if they differ. Otherwise screen readers would announce them again, and a press
 * on them would be lost.
 */
function replaceIfChanged(el: HTMLElement, content: readonly HTMLElement[]): void {
  const isUnchanged =
    content.length === el.children.length && content.every((part, i) => part.isEqualNode(el.children[i]));
  if (!isUnchanged) el.replaceChildren(...content);
}

/** Whether its effect or command is not available, so that it can't run on any file. */
function isMissing(app: App, { action }: Favorite): boolean {
  if (action.type === 'effect') return !getEffect(action.effect);
  if (action.type === 'command') return !app.commands.get(action.command);
  return action.steps.some((step) => stepProblem(app, step) !== '');
}

function buildDetails(app: App, favorite: Favorite | undefined): HTMLElement[] {
  if (!favorite) return [buildElement('p.note', 'Select a favorite to see what it does.')];
  const { name, action } = favorite;
  const problem = favoriteProblem(app, favorite);
  const notes = problem ? [buildElement('p.note', problem)] : [];
  if (action.type === 'sequence') {
    const rows = action.steps.map((step) => [stepText(app, step), ...stepSelectionText(app, step)]);
    const headings = ['Action Name', 'Selection', 'Start', 'End'];
    return [buildTable(`${name} actions`, headings, rows), ...notes];
  }
  const settings = favoriteSettingsRows(favorite);
  return [
    buildTable(
      `${name} actions`,
      ['Action Name', 'Applies To'],
      [[favoriteActionText(app, favorite), 'Selection, or the whole file']],
    ),
    settings.length > 0
      ? buildTable('Settings', ['Setting', 'Value'], settings)
      : buildElement('p.note', 'Runs with no settings to adjust.'),
    ...notes,
  ];
}

function buildTable(label: string, headings: string[], rows: readonly (readonly string[])[]): HTMLElement {
  return buildElement(
    'table.table',
    { 'aria-label': label },
    buildElement(
      'thead',
      buildElement(
        'tr',
        headings.map((heading) => buildElement('th', heading)),
      ),
    ),
    buildElement(
      'tbody',
      rows.map((row) =>
        buildElement(
          'tr',
          row.map((cell) => buildElement('td', cell)),
        ),
      ),
    ),
  );
}
