/**
 * Creates an animation that only changes when its `currentTime` is set. It has no timeline, since a paused animation on
 * a timeline is a memory leak: it keeps its element and all listeners there.
 */
export function createManualAnimation(
  el: HTMLElement,
  keyframes: PropertyIndexedKeyframes,
  options: KeyframeEffectOptions,
): Animation {
  return new Animation(new KeyframeEffect(el, keyframes, options), null);
}
