import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import '../dialog/effect-dialog.css';
import { EditedEffect } from '../dialog/edited-effect';
import { createPresetList } from '../dialog/preset-list';
import '../dialog/presets-bar.css';
import type { EffectDialogContext } from '../editor';
import { boundForm } from '../form/bound-controls';
import { lastValues, rememberValues } from '../presets';
import { placementParam } from './definitions';
import './dialog.css';
import type { Generated } from './generate';
import { PreviewPlayer } from './preview-player';

export interface GeneratorDialogOptions {
  /** The controls. Default: a form of all parameters. */
  body?(context: EffectDialogContext): HTMLElement;
  /** Lets the user choose where the sound goes, if there is a selection. */
  withPlacement?: boolean;
  preview?(values: EffectValues, signal: AbortSignal): Promise<Generated>;
  wide?: boolean;
}

/** Asks what to make. Resolves to the values, or to null. */
export async function openGeneratorDialog(
  app: App,
  generator: EffectDefinition,
  { body = (context) => boundForm(context, {}), withPlacement, preview, wide }: GeneratorDialogOptions = {},
): Promise<EffectValues | null> {
  const places = withPlacement && activeAudioDocument(app)?.hasSelection;
  const def = places ? { ...generator, params: [...generator.params, placementParam] } : generator;
  const context = new EditedEffect({ app, def, values: lastValues(app.prefs, def) });
  const player = preview && new PreviewPlayer(app, (signal) => preview(context.values, signal));
  if (player) context.subscribe(player.refresh);
  const accepted = await showDialog({
    title: generator.name,
    body: buildElement(
      'div.effect-body',
      generator.presets.length > 0 && buildPresetsBar(context, generator),
      buildElement('div.effect-controls', body(context)),
    ),
    footerStart: player?.el,
    className: `fx-dialog ${wide ? 'fx-wide' : ''}`,
    initialFocus: '.effect-controls :is(input:not([type="range"]), select, .hot-number):enabled',
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'OK', value: true, primary: true },
    ],
  });
  player?.dispose();
  context.close();
  if (!accepted) return null;
  rememberValues(app.prefs, def, context.values);
  return context.values;
}

function buildPresetsBar(context: EditedEffect, generator: EffectDefinition): HTMLElement {
  const entry = buildElement('div.entry', { hidden: true });
  const { select, save, remove } = createPresetList(context, entry, generator);
  const label = buildElement('span', { 'aria-hidden': 'true' }, 'Presets:');
  return buildElement('div.presets-bar', label, select, save, remove, entry);
}
