import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { getEffect } from '../../effects/registry';
import { normalizeValues } from '../../effects/values';
import { batchCommands } from './batch-commands';
import {
  type CommandAction,
  type EffectAction,
  type Favorite,
  type FavoriteStep,
  resolveStepSelection,
} from './favorite';

/** Returns the reason why a favorite can't run now, or an empty string. */
export function favoriteProblem(app: App, { action }: Favorite): string {
  const hasAudio = (activeAudioDocument(app)?.length ?? 0) > 0;
  switch (action.type) {
    case 'effect':
      if (!getEffect(action.effect)) return 'This effect is not available yet.';
      return hasAudio ? '' : 'Open an audio file first.';
    case 'command':
      if (!canRun(app, action)) return 'This command is not available.';
      return app.commands.isEnabled(action.command, action.args)
        ? ''
        : 'Not available for the current file or selection.';
    case 'sequence':
      if (action.steps.length === 0) return 'This favorite is damaged. Delete it and record it again.';
      if (!hasAudio) return 'Open an audio file first.';
      return action.steps.map((step) => stepProblem(app, step)).find(Boolean) ?? '';
  }
}

export function stepProblem(app: App, step: FavoriteStep): string {
  if (step.type === 'effect') return getEffect(step.effect) ? '' : 'An effect it uses is not available.';
  return canRun(app, step) ? '' : 'A command it uses is not available.';
}

/** Favorites can come from settings files, so only commands that can be recorded are allowed. */
function canRun({ commands }: App, { command }: CommandAction): boolean {
  return batchCommands.has(command) && commands.get(command) !== undefined;
}

/** Runs a favorite on the active file. Returns false if it could not run or did not finish. */
export async function runFavorite(app: App, favorite: Favorite): Promise<boolean> {
  const problem = favoriteProblem(app, favorite);
  if (problem) {
    app.notify(`${favorite.name}: ${problem}`, { error: true });
    return false;
  }
  const { action } = favorite;
  if (action.type === 'sequence') return replayFavoriteSteps(app, action.steps);
  return runAction(app, action);
}

/** Runs steps in sequence, each as a separate undo step. Stops at the first failure. */
export async function replayFavoriteSteps(app: App, steps: readonly FavoriteStep[]): Promise<boolean> {
  const document = activeAudioDocument(app);
  for (const step of steps) {
    // Another file may have been opened meanwhile, or this one closed.
    app.activate(document);
    if (!document || app.active !== document) return false;
    const range = resolveStepSelection(step.select, document.length, document.sampleRate);
    if (range) {
      const [start, end] = range;
      document.setSelection(start, end);
      if (start === end) document.setCursor(start);
    }
    const problem = stepProblem(app, step);
    if (problem) {
      app.notify(problem, { error: true });
      return false;
    }
    if (step.type === 'command' && !app.commands.isEnabled(step.command, step.args)) {
      const label = app.commands.label(step.command).replace(/\.\.\.$/, '');
      app.notify(`${label} is not available for the selection at that step.`, { error: true });
      return false;
    }
    if (!(await runAction(app, step))) return false;
  }
  return true;
}

/** Runs an action on the channels that it was recorded on, and restores the enabled channels afterwards. */
async function runAction(app: App, action: EffectAction | CommandAction): Promise<boolean> {
  const document = activeAudioDocument(app);
  const { channels } = action;
  if (!document || !channels) return run(app, action);
  const before = document.selection.channels;
  const setChannelFlags = (flags: readonly boolean[]) =>
    document.setSelection(document.selection.start, document.selection.end, { channels: flags });
  setChannelFlags(channels);
  try {
    return await run(app, action);
  } finally {
    setChannelFlags(before);
  }
}

async function run(app: App, action: EffectAction | CommandAction): Promise<boolean> {
  if (action.type === 'command') {
    await app.commands.run(action.command, action.args);
    return true;
  }
  const { effect, channels } = action;
  // A routing that was recorded on all channels would also change disabled ones.
  const route = channels || !activeAudioDocument(app)?.channelMask ? action.route : null;
  const values = normalizeValues(getEffect(effect)!, action.values);
  return (await app.runEffect?.(effect, { values, route })) ?? false;
}
