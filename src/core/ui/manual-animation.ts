/**
 * An animation that only moves when its `currentTime` is set. It has no timeline: one that stands still on a timeline keeps
 * its element in memory for good, with everything that listens there.
 */
export function createManualAnimation(
  el: HTMLElement,
  keyframes: PropertyIndexedKeyframes,
  options: KeyframeEffectOptions,
): Animation {
  return new Animation(new KeyframeEffect(el, keyframes, options), null);
}
