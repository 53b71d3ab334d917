import { isNotRecording } from '../audio/audio-command';
import { activeAudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import type { CommandArguments } from '../core/command';
import { initialRoute } from '../effects/channel-route';
import type { EffectDefinition } from '../effects/definition';
import type { EffectValues } from '../effects/params';
import { effectRegistry, getEffect } from '../effects/registry';
import type { ChannelRoute } from '../engine/mix/chain';
import { applyEffect } from './apply-effect';
import { lastValues } from './presets';

export interface RunEffectOptions {
  /** Applies these without asking. */
  values?: EffectValues;
  /** The channels that these go by, in a stereo file. */
  route?: ChannelRoute | null;
  /** Applies the last values without asking. */
  repeat?: boolean;
}

declare module '../core/services' {
  interface AppServices {
    /** Applies an effect to the active file, after its dialog where there is something to set. */
    runEffect?(id: string, options?: RunEffectOptions): Promise<boolean>;
    /** Gives an effect its command. */
    registerEffectCommand?(definition: EffectDefinition): void;
  }
}

/** Makes a command of every effect. */
export function registerEffectCommands(app: App): void {
  for (const definition of effectRegistry.values()) registerEffectCommand(app, definition);
  app.registerEffectCommand = (definition) => registerEffectCommand(app, definition);
  app.runEffect = (id, options) => runEffect(app, id, options);
}

/** A command of the same id that does more than apply an effect, such as opening a panel, stays. */
function registerEffectCommand({ commands }: App, { id, name, params, measureOnly }: EffectDefinition): void {
  const command = commands.commands.get(`fx.${id}`);
  if (command && !command.effectCommand) return;
  commands.register({
    id: `fx.${id}`,
    label: params.length > 0 ? `${name}...` : name,
    afterEdits: true,
    once: params.length > 0,
    effectCommand: true,
    repeatable: !measureOnly,
    enabled(app) {
      const document = activeAudioDocument(app);
      return getEffect(id) && document?.length && (measureOnly || isNotRecording(document, app));
    },
    run: (app, args) => runEffect(app, id, args as CommandArguments & RunEffectOptions),
  });
}

async function runEffect(
  app: App,
  id: string,
  { values, route, repeat }: RunEffectOptions = {},
): Promise<boolean> {
  const def = getEffect(id);
  const doc = activeAudioDocument(app);
  if (!def || !doc) return false;
  const routing = { route: doc.channelCount === 2 ? route : null };
  let chosen = values ?? null;
  if (!chosen && (repeat || def.params.length === 0)) {
    chosen = lastValues(app.prefs, def);
    // Just as its dialog would begin.
    if (doc.channelCount === 2) routing.route = initialRoute(id, doc.channelMask);
  }
  if (!chosen) {
    const { openEffectDialog } = await import('./dialog/effect-dialog');
    chosen = await openEffectDialog(app, def, { doc, routing });
  }
  // What only measures has nothing to apply.
  if (!chosen || def.measureOnly) return false;
  return applyEffect(app, doc, def, chosen, routing.route);
}
