/** A sound that the Sound Remover has been shown. */
export interface SoundModel {
  readonly id: number;
}
