import type { EffectDefinition } from '../definition';
import { amplify } from './amplify';

/** Every effect, in the order in which lists show them that have no order of their own. */
export const catalogue: readonly EffectDefinition[] = [amplify];
