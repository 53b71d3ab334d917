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
  const isSounding = ({ fx, start, end }: ClipGroup) => fx !== undefined && now >= start && now < end;
  const successors = new Map<ClipGroup, ClipPlayer>();
  const unassigned = new Set(players);
  const assign = (wanted: readonly ClipGroup[], candidates: readonly ClipPlayer[], nameOf: NameOf) => {
    const byName = new Map(candidates.map((player) => [nameOf(player.group), player]));
    for (const group of wanted) {
      const player = byName.get(nameOf(group));
      if (player && !successors.has(group) && unassigned.delete(player)) successors.set(group, player);
    }
  };
  const soundingGroups = groups.filter(isSounding);
  const soundingPlayers = players.filter(({ group }) => isSounding(group));
  assign(soundingGroups, soundingPlayers, ({ id }) => id);
  const others = soundingPlayers.filter((player) => unassigned.has(player));
  assign(soundingGroups, others, ({ fx }) => fx![0].key);
  assign(groups, [...unassigned], ({ id }) => id);
  return successors;
}

type NameOf = (group: ClipGroup) => string | null;
