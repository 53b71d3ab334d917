import type { ClipPlayer } from './clip-player';
import type { ClipGroup } from './packed-graph';

/**
 * Who goes on with each group of clips, where one does. Effects that are at work on what is heard stay with it, also
 * when clips before it were cut off and the group goes by another name. `now` is the frame that is played.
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
