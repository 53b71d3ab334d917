import type { AppDocument } from './documents/document';

/** The chain of effects that an audio file is heard through until it is applied. */
export interface EffectsRack {
  readonly power: boolean;
  readonly slots: readonly unknown[];
  /** What applying the rack changes. */
  readonly process: 'selection' | 'file';
}

/** The racks of audio files, as the rooms before the effects know them. */
export interface EffectsRackService {
  rackOf(document: AppDocument): EffectsRack;
  setRack(document: AppDocument, rack: EffectsRack): void;
  emptyRack(): EffectsRack;
  /** Whether the rack is on and holds an effect that can run. */
  isActive(rack: EffectsRack): boolean;
  /** False when the user cancelled. */
  apply(document: AppDocument): Promise<boolean>;
}

declare module './services' {
  interface AppServices {
    effectsRack?: EffectsRackService;
  }
}
