import type { ClipPlayer } from './clip-player';
import type { ClipGroup } from './packed-graph';

/**
 * Finds the player that continues each group of clips after a change of the graph. Effects that are processing
 * audible sound stay with it, even if earlier clips were cut off and the group has another id now. `now` is the frame
 * that is played.
 */
export function findSuccessors(
  players: readonly ClipPlayer[],
  groups: readonly ClipGroup[],
  now: number,
): ReadonlyMap<ClipGroup, ClipPlayer> {
  const sounds = ({ fx, start, end }: ClipGroup) => fx !== undefined && now >= start && now < end;
  const successors = new Map<ClipGroup, ClipPlayer>();
  const free = new Set(players);
  const settle = (open: readonly ClipGroup[], candidates: readonly ClipPlayer[], nameOf: NameOf) => {
    const byName = new Map(candidates.map((player) => [nameOf(player.group), player]));
    for (const group of open) {
      const player = byName.get(nameOf(group));
      if (player && !successors.has(group) && free.delete(player)) successors.set(group, player);
    }
  };
  const sounding = groups.filter(sounds);
  const atWork = players.filter(({ group }) => sounds(group));
  settle(sounding, atWork, ({ id }) => id);
  const others = atWork.filter((player) => free.has(player));
  settle(sounding, others, ({ fx }) => fx![0].key);
  settle(groups, [...free], ({ id }) => id);
  return successors;
}

type NameOf = (group: ClipGroup) => string | null;
