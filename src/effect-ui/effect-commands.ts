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
  /** Applies these values without a dialog. */
  values?: EffectValues;
  /** The channel routing for `values`, in a stereo file. */
  route?: ChannelRoute | null;
  /** Applies the last values without a dialog. */
  repeat?: boolean;
}

declare module '../core/services' {
  interface AppServices {
    /** Applies an effect to the active file. If it has parameters, opens its dialog first. */
    runEffect?(id: string, options?: RunEffectOptions): Promise<boolean>;
    /** Registers the command of an effect. */
    registerEffectCommand?(definition: EffectDefinition): void;
  }
}

/** Registers a command for every effect. */
export function registerEffectCommands(app: App): void {
  for (const definition of effectRegistry.values()) registerEffectCommand(app, definition);
  app.registerEffectCommand = (definition) => registerEffectCommand(app, definition);
  app.runEffect = (id, options) => runEffect(app, id, options);
}

/** Keeps an existing command with the same id, which does more than apply the effect, such as open a panel. */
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
    // The same routing that the dialog would begin with.
    if (doc.channelCount === 2) routing.route = initialRoute(id, doc.channelMask);
  }
  if (!chosen) {
    const { openEffectDialog } = await import('./dialog/effect-dialog');
    chosen = await openEffectDialog(app, def, { doc, routing });
  }
  // Meters have nothing to apply.
  if (!chosen || def.measureOnly) return false;
  return applyEffect(app, doc, def, chosen, routing.route);
}
