import type { Command } from '../../core/command';

/** The session version of the command Edit Original, which opens the source of a clip. */
export const editClipOriginal: Partial<Command> = {
  enabled: ({ commands }, args) => commands.isEnabled('clip.editSource', args),
  run: ({ commands }, args) => commands.run('clip.editSource', args),
};
