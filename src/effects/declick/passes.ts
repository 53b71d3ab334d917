import { type DetectedRange, findOverlapping } from '../detections';

/** Audio whose clicks are repaired in several passes, including the repairs so far. */
export interface ClickedAudio {
  /**
   * Repairs clicks, except those that may be part of the sound. Returns those that were repaired in all of their
   * channels.
   */
  repair(
    clicks: readonly DetectedRange[],
    onProgress: (done: number) => void,
  ): Promise<readonly DetectedRange[]>;
  /** Detects clicks again, at least near the given ones. */
  find(near: readonly DetectedRange[], onProgress: (done: number) => void): Promise<readonly DetectedRange[]>;
}

/** Repairs clicks, and in further passes those that were hidden by them. Returns the removed ones. */
export async function repairInPasses<Click extends DetectedRange>(
  audio: ClickedAudio,
  clicks: readonly Click[],
  passes: number,
  onProgress: (done: number) => void = () => {},
): Promise<ReadonlySet<Click>> {
  const repaired = new Set<Click>();
  let remaining: readonly DetectedRange[] = clicks;
  for (let pass = 0; pass < passes && remaining.length > 0; pass++) {
    const from = (begun: number) => (done: number) => onProgress((pass + begun + done / 2) / passes);
    const changed = await audio.repair(remaining, from(0));
    if (changed.length === 0) break;
    const findChange = findOverlapping(changed);
    for (const click of clicks) {
      const change = findChange(click);
      if (change && click.channels.every((channel) => change.channels.includes(channel))) repaired.add(click);
    }
    const found = await audio.find(changed, from(0.5));
    remaining = found.filter(findOverlapping(clicks));
  }
  const findRemaining = findOverlapping(remaining);
  return new Set([...repaired].filter((click) => !findRemaining(click)));
}
