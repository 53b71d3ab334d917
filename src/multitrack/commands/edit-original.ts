import type { Command } from '../../core/command';

/** Edit Original while a session is in front, for the session kind's commands: a clip's original is its source. */
export const editClipOriginal: Partial<Command> = {
  enabled: ({ commands }, args) => commands.isEnabled('clip.editSource', args),
  run: ({ commands }, args) => commands.run('clip.editSource', args),
};
