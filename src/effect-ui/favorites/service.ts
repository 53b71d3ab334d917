import type { EffectValues } from '../../effects/params';
import type { Favorite, FavoriteStep } from './favorite';

/** What the user has put aside to use again, as other features know it. */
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
