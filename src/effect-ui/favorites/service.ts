/*
 * Declares what other features can use of favorites, and adds it to the app's services as an
 * optional member, so callers must handle its absence.
 */
import type { EffectValues } from '../../effects/params';
import type { Favorite, FavoriteStep } from './favorite';

/** The interface of favorites for other features. */
export interface FavoritesService {
  readonly recording: boolean;
  list(): readonly Favorite[];
  apply(favorite: Favorite): Promise<boolean>;
  addEffect(name: string, effectId: string, values: EffectValues): Favorite;
  recordedSteps(): readonly FavoriteStep[];
}

declare module '../../core/services' {
  interface AppServices {
    favorites?: FavoritesService;
  }
}
