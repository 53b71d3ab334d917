import type { EffectValues } from '../../effects/params';

/** What the user has put aside to use again, as the dialogs of effects know it. */
export interface FavoritesService {
  addEffect(name: string, effectId: string, values: EffectValues): unknown;
}

declare module '../../core/services' {
  interface AppServices {
    favorites?: FavoritesService;
  }
}
