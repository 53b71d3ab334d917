import type { App } from '../../core/app';
import { UserError } from '../../core/command';
import { pluralize } from '../../core/pluralize';
import { confirmDialog, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildGroup, buildSelect, cancelAndOk } from '../../core/ui/form';
import { announce } from '../../core/ui/toast';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { getEffect } from '../../effects/registry';
import { openEffectDialog } from '../dialog/effect-dialog';
import { effectChooserGroups } from '../effect-groups';
import { lastValues } from '../presets';
import './dialogs.css';
import { type Favorite, type FavoriteStep, stepsToAction } from './favorite';
import { favoriteCommand, favoriteShortcutField } from './shortcut-field';
import { createStepEditor } from './step-editor';
import { addFavorite, deleteFavorite, listFavorites, updateFavorite } from './store';
import { favoriteActionText, stepText } from './texts';

/** Opens the dialogs to create a favorite from an effect. */
export async function newFavoriteDialog(app: App): Promise<Favorite | null> {
  const name = buildElement('input', { type: 'text', placeholder: 'Favorite name' });
  const effects = buildElement(
    'select',
    effectChooserGroups(app, ({ measureOnly }) => !measureOnly).map(({ label, effects: group }) =>
      buildElement(
        'optgroup',
        { label },
        group.map(({ id, name: effect }) => buildElement('option', { value: id }, effect)),
      ),
    ),
  );
  const shortcut = favoriteShortcutField(app, '');
  const answer = await showDialog({
    title: 'New Favorite',
    body: buildElement('div.form', buildFields(['Name:', name], ['Effect:', effects], shortcut.row)),
    buttons: [cancelAndOk[0], { label: 'Next: Settings...', value: true, primary: true }],
    onSubmit() {
      if (!effects.value) throw new UserError('There are no effects to choose from.');
    },
  });
  const def = answer ? getEffect(effects.value) : null;
  if (!def) return null;
  const values = await askSettings(app, def, lastValues(app.prefs, def));
  if (!values) return null;
  const favorite = addFavorite(app.prefs, {
    name: name.value.trim() || def.name,
    shortcut: shortcut.get(),
    action: { type: 'effect', effect: def.id, values },
  });
  announce(`Favorite ${favorite.name} saved`);
  return favorite;
}

/** Opens a dialog to choose and delete a favorite. */
export async function deleteFavoriteDialog(app: App): Promise<void> {
  const favorites = listFavorites(app.prefs);
  if (favorites.length === 0) {
    app.notify('There are no favorites to delete.');
    return;
  }
  const list = buildSelect(
    favorites.map(({ id, name }) => [id, name] as const),
    favorites[0].id,
  );
  list.size = Math.min(10, Math.max(2, favorites.length));
  list.ariaLabel = 'Favorite';
  const chosen = await showDialog({
    title: 'Delete Favorite',
    body: list,
    buttons: [cancelAndOk[0], { label: 'Delete', value: true, danger: true }],
  });
  const favorite = favorites.find(({ id }) => id === list.value);
  if (!chosen || !favorite) return;
  if (await confirmDeletion(favorite)) deleteFavorite(app.prefs, favorite.id);
}

/** Undo does not restore a deleted favorite. */
export function confirmDeletion({ name }: Favorite): Promise<boolean> {
  return confirmDialog({
    title: 'Delete Favorite',
    message: `Delete the favorite "${name}"?`,
    confirm: 'Delete',
    danger: true,
  });
}

/** Opens a dialog to edit a favorite. Returns false if the user cancelled. */
export async function editFavoriteDialog(app: App, favorite: Favorite): Promise<boolean> {
  const { id, action } = favorite;
  const def = action.type === 'effect' ? getEffect(action.effect) : null;
  const name = buildElement('input', { type: 'text', value: favorite.name });
  const command = favoriteCommand(id);
  const [currentShortcut = favorite.shortcut] = app.commands.keysFor(command);
  const shortcut = favoriteShortcutField(app, currentShortcut, id);
  const steps = action.type === 'sequence' ? createStepEditor(app, action.steps) : null;
  const answer = await showDialog({
    title: 'Edit Favorite',
    wide: steps !== null,
    body: buildElement(
      'div',
      { class: steps ? 'form favorite-steps' : 'form' },
      buildFields(
        ['Name:', name],
        ...(steps ? [] : [['Action:', buildElement('output', favoriteActionText(app, favorite))] as const]),
        shortcut.row,
      ),
      steps && buildGroup('Steps', steps.el),
    ),
    buttons: [
      cancelAndOk[0],
      ...(def?.params.length ? [{ label: 'Edit Settings...', value: 'settings' }] : []),
      { label: 'Save', value: true, primary: true },
    ],
  });
  if (!answer) return false;
  // A shortcut chosen here replaces one from the Keyboard Shortcuts dialog.
  if (shortcut.get() !== currentShortcut && app.commands.overrides.has(command))
    app.commands.resetShortcuts(command);
  updateFavorite(app.prefs, id, {
    name: name.value.trim() || favorite.name,
    shortcut: shortcut.get(),
    ...(steps ? { action: { type: 'sequence', steps: steps.steps() } } : {}),
  });
  if (answer === 'settings' && def && action.type === 'effect') {
    const values = await askSettings(app, def, action.values);
    if (values) updateFavorite(app.prefs, id, { action: { ...action, values } });
  }
  return true;
}

/** Asks for a name and saves the recorded steps. Returns null if they were discarded. */
export async function saveRecordedSteps(app: App, steps: readonly FavoriteStep[]): Promise<Favorite | null> {
  const proposal = stepText(app, steps[0]) + (steps.length > 1 ? ' and more' : '');
  const name = buildElement('input', { type: 'text', value: proposal, 'aria-label': 'Favorite name' });
  const answer = await showDialog({
    title: `Save Favorite (${pluralize(steps.length, 'step')})`,
    body: buildElement('div.form', buildFields(['Name:', name])),
    buttons: [
      { label: 'Discard', value: null },
      { label: 'Save', value: true, primary: true },
    ],
  });
  if (!answer) return null;
  const favorite = addFavorite(app.prefs, {
    name: name.value.trim() || proposal,
    action: stepsToAction(steps),
  });
  announce(`Favorite ${favorite.name} saved`);
  app.notify(`Saved favorite "${favorite.name}".`);
  return favorite;
}

async function askSettings(
  app: App,
  def: EffectDefinition,
  values: EffectValues,
): Promise<EffectValues | null> {
  if (def.params.length === 0) return {};
  return openEffectDialog(app, def, {
    values,
    title: `Favorite Settings - ${def.name}`,
    applyLabel: 'Save Favorite',
  });
}
