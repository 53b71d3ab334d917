import type { Prefs } from '../../core/prefs';
import { type Favorite, readFavorite, sameFavoriteAction } from './favorite';
import { legacySeedIds, seedFavorites } from './seeds';

let createdCount = 0;

/** Returns the user's favorites or, until they are changed, the initial ones. */
export function listFavorites(prefs: Prefs): readonly Favorite[] {
  const stored = prefs.get('favorites');
  if (!Array.isArray(stored)) return seedFavorites;
  return stored.map(readFavorite).filter((favorite) => favorite !== undefined);
}

export function saveFavorites(prefs: Prefs, favorites: readonly Favorite[]): void {
  // From now on only the stored list counts, so that deleted favorites don't return.
  if (!prefs.get('favoritesSeeds'))
    prefs.set(
      'favoritesSeeds',
      seedFavorites.map(({ id }) => id),
    );
  prefs.set('favorites', favorites);
}

export function addFavorite(
  prefs: Prefs,
  favorite: Pick<Favorite, 'name' | 'action'> & Partial<Favorite>,
): Favorite {
  const id = `fav${Date.now().toString(36)}${++createdCount}`;
  const added = { id, shortcut: '', ...favorite };
  saveFavorites(prefs, [...listFavorites(prefs), added]);
  return added;
}

export function updateFavorite(prefs: Prefs, id: string, patch: Partial<Favorite>): void {
  const patched = listFavorites(prefs).map((favorite) =>
    favorite.id === id ? { ...favorite, ...patch } : favorite,
  );
  saveFavorites(prefs, patched);
}

export function deleteFavorite(prefs: Prefs, id: string): void {
  saveFavorites(
    prefs,
    listFavorites(prefs).filter((favorite) => favorite.id !== id),
  );
}

/** Swaps a favorite with the previous or the next one. */
export function moveFavorite(prefs: Prefs, id: string, step: 1 | -1): void {
  const favorites = [...listFavorites(prefs)];
  const from = favorites.findIndex((favorite) => favorite.id === id);
  const to = from + step;
  if (from < 0 || !favorites[to]) return;
  [favorites[from], favorites[to]] = [favorites[to], favorites[from]];
  saveFavorites(prefs, favorites);
}

/** Adds the initial favorites that are new in this version, each only once. Returns whether there were any. */
export function mergeSeedFavorites(prefs: Prefs): boolean {
  if (!Array.isArray(prefs.get('favorites'))) return false;
  const favorites = listFavorites(prefs);
  const offered = new Set(prefs.get('favoritesSeeds') ?? legacySeedIds);
  const newSeeds = seedFavorites.filter(
    ({ id, action }) =>
      !offered.has(id) &&
      !favorites.some((favorite) => favorite.id === id || sameFavoriteAction(favorite.action, action)),
  );
  prefs.set('favoritesSeeds', [...new Set([...offered, ...seedFavorites.map(({ id }) => id)])]);
  if (newSeeds.length > 0) prefs.set('favorites', [...favorites, ...newSeeds]);
  return newSeeds.length > 0;
}
