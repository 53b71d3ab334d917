import { type FoundPlace, findTouched } from '../hits';

/** Audio whose clicks are repaired in several passes, as it is by now. */
export interface ClickedAudio {
  /** Repairs clicks, and leaves what may be a stroke. Answers with those that it has changed in all their channels. */
  repair(clicks: readonly FoundPlace[], onProgress: (done: number) => void): Promise<readonly FoundPlace[]>;
  /** The clicks that are there, at least near some places. */
  find(near: readonly FoundPlace[], onProgress: (done: number) => void): Promise<readonly FoundPlace[]>;
}

/** Repairs clicks, and in further passes what that has laid bare. Answers with those that are gone. */
export async function repairInPasses<Click extends FoundPlace>(
  audio: ClickedAudio,
  clicks: readonly Click[],
  passes: number,
  onProgress: (done: number) => void = () => {},
): Promise<ReadonlySet<Click>> {
  const repaired = new Set<Click>();
  let open: readonly FoundPlace[] = clicks;
  for (let pass = 0; pass < passes && open.length > 0; pass++) {
    const from = (begun: number) => (done: number) => onProgress((pass + begun + done / 2) / passes);
    const changed = await audio.repair(open, from(0));
    if (changed.length === 0) break;
    const findChange = findTouched(changed);
    for (const click of clicks) {
      const change = findChange(click);
      if (change && click.channels.every((channel) => change.channels.includes(channel))) repaired.add(click);
    }
    const rest = await audio.find(changed, from(0.5));
    open = rest.filter(findTouched(clicks));
  }
  const findLeft = findTouched(open);
  return new Set([...repaired].filter((click) => !findLeft(click)));
}
