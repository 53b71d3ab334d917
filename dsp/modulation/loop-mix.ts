import { Glide } from '../kit/glide';

/**
 * The shares of the sound and of a copy that has gone round a loop. In equal parts, they cancel out fully wherever the
 * copy is opposed; more feedback sharpens the peaks without making the whole louder.
 */
export class LoopMix {
  dry: Glide = new Glide();
  wet: Glide = new Glide();

  /** `mix` goes from 0 to 1, `feedback` from -1 to 1, both exclusive; `level` is a factor on all. */
  moveTo(mix: f32, feedback: f32, level: f32, atOnce: bool): void {
    const rest: f32 = 1 - mix;
    const power = rest * rest + mix * mix;
    const raised = rest * rest + (mix * mix * (1 + feedback)) / (1 - feedback);
    const scale = level * Mathf.sqrt(power / raised);
    this.dry.moveTo(scale * rest, atOnce);
    this.wet.moveTo(scale * mix * (1 + feedback), atOnce);
  }
}
