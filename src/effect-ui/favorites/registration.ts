import type { App } from '../../core/app';
import { showNotice } from '../../core/one-time-notice';
import { submenus } from '../../core/submenus';
import { registerIcons } from '../../core/ui/icons';
import type { MenuItem } from '../../core/ui/menu-items';
import { announce } from '../../core/ui/toast';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import { FavoriteRecorder, type RecordedChange } from './recorder';
import { favoriteProblem, runFavorite } from './run-favorite';
import type {} from './service';
import { favoriteCommand } from './shortcut-field';
import { addFavorite, listFavorites, mergeSeedFavorites } from './store';

const explanation = [
  'Quavelle is recording a favorite. Effects, fades, normalizing, inverting, reversing, silencing, deleting, cropping and inserting silence in the Waveform editor are captured in order, with their settings and any selection you make between them. Repairs made in the Diagnostics panel are not.',
  'When you are done, choose Favorites > Stop Recording Favorite and name it. It then runs from the Favorites menu, the Favorites panel or a batch process.',
];

const nothingRecorded = 'Nothing was recorded. Apply an effect or an edit while recording.';
const notRecorded = {
  rack: 'The Effects Rack was not recorded: a favorite takes its effects where Mix is 100% and Input and Output are 0 dB.',
  frequencies: 'What was done to selected frequencies was not recorded: a favorite works on all of them.',
};

/** Registers the favorites: their menu, panel, shortcuts and recorder. */
export function registerFavorites(app: App): void {
  const { prefs, commands } = app;
  registerIcons({
    'list-ordered': '<path d="M10 6h11M10 12h11M10 18h11M4 4v4M3 8h2.2M3 14.5a1.3 1.3 0 1 1 2 1L3 18h2.3"/>',
  });
  mergeSeedFavorites(prefs);
  const recorder = new FavoriteRecorder(app);
  app.favorites = {
    get recording() {
      return recorder.recording;
    },
    list: () => listFavorites(prefs),
    apply: (favorite) => runFavorite(app, favorite),
    addEffect(name, effect, values) {
      const def = getEffect(effect);
      const action = { type: 'effect', effect, values: def ? normalizeValues(def, values) : values } as const;
      return addFavorite(prefs, { name, action });
    },
    recordedSteps: () => recorder.appliedChanges.flatMap(({ steps }) => steps),
  };
  submenus.favoriteMenuItems = favoriteMenuItems;
  app.registerPanel({
    id: 'favorites',
    title: 'Favorites',
    create: async (app) => (await import('./panel')).createFavoritesPanel(app),
    near: ['files', 'effects'],
  });

  async function startRecording(): Promise<void> {
    const notice = { id: 'favoriteRecording', title: 'Recording a Favorite', message: explanation };
    if (!(await showNotice(app, notice))) return;
    recorder.start();
    app.emit('favorites');
    app.setStatus('Recording favorite: apply effects and edits, then choose Stop Recording Favorite');
    announce('Recording favorite. Apply effects and edits, then stop recording.');
  }

  async function stopRecording(): Promise<void> {
    const changes = recorder.stop();
    const steps = changes.flatMap((change) => change.steps);
    const unrecorded = describeUnrecorded(changes.filter((change) => change.steps.length === 0));
    app.emit('favorites');
    app.setStatus('');
    announce('Stopped recording favorite');
    if (unrecorded) app.notify(unrecorded);
    else if (steps.length === 0) app.notify(nothingRecorded);
    if (steps.length > 0) await (await import('./dialogs')).saveRecordedSteps(app, steps);
  }

  commands.register([
    {
      id: 'fav.add',
      label: 'New Favorite...',
      once: true,
      run: async () => (await import('./dialogs')).newFavoriteDialog(app),
    },
    {
      id: 'fav.delete',
      label: 'Delete Favorite...',
      once: true,
      run: async () => (await import('./dialogs')).deleteFavoriteDialog(app),
    },
    { id: 'fav.edit', label: 'Edit Favorites...', run: () => app.dock?.openPanel('favorites') },
    {
      id: 'fav.recordStart',
      label: 'Start Recording Favorite',
      afterEdits: true,
      enabled: () => !recorder.recording,
      run: startRecording,
    },
    {
      id: 'fav.recordStop',
      label: 'Stop Recording Favorite',
      afterEdits: true,
      enabled: () => recorder.recording,
      run: stopRecording,
    },
  ]);
  app.on('prefs', (key) => {
    if (key === 'favorites') registerFavoriteShortcuts(app);
    // After the commands have got their new shortcuts.
    if (key === 'shortcuts') queueMicrotask(() => registerFavoriteShortcuts(app));
  });
  // After all other commands have been registered, since favorites only get free shortcuts.
  queueMicrotask(() => registerFavoriteShortcuts(app));
}

/** Describes which changes were not recorded, and why. */
function describeUnrecorded(changes: readonly RecordedChange[]): string {
  const reasons = changes.flatMap(({ reason }) => (reason ? notRecorded[reason] : []));
  const others = changes.flatMap(({ name, reason }) => (reason ? [] : name));
  if (others.length > 0) {
    reasons.push(`Not recorded, since favorites cannot repeat it: ${[...new Set(others)].join(', ')}.`);
  }
  return [...new Set(reasons)].join(' ');
}

/** Registers a command for each favorite with a shortcut, and removes those of deleted favorites. */
export function registerFavoriteShortcuts(app: App): void {
  const { commands, prefs } = app;
  const favorites = listFavorites(prefs);
  for (const id of commands.commands.keys()) if (id.startsWith(favoriteCommand(''))) commands.remove(id);
  for (const favorite of favorites) {
    const { id, name, shortcut } = favorite;
    // Shortcuts from the Keyboard Shortcuts dialog have priority.
    const hasOwnKeys = commands.overrides.has(favoriteCommand(id));
    if (!hasOwnKeys && (!shortcut || commands.commandFor(shortcut))) continue;
    commands.register({
      id: favoriteCommand(id),
      label: `Favorite: ${name}`,
      afterEdits: true,
      shortcut,
      run: () => runFavorite(app, listFavorites(prefs).find((other) => other.id === id) ?? favorite),
    });
  }
}

function favoriteMenuItems(app: App): MenuItem[] {
  const favorites = listFavorites(app.prefs);
  if (favorites.length === 0) return [{ type: 'cmd', label: 'No Favorites', enabled: false }];
  return favorites.map((favorite) => ({
    type: 'cmd',
    label: favorite.name,
    enabled: favoriteProblem(app, favorite) === '',
    shortcut: app.commands.shortcutLabel(favoriteCommand(favorite.id)),
    run: () => runFavorite(app, favorite),
  }));
}
