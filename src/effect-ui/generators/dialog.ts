import type { App } from '../../core/app';
import { playOnSpace } from '../../core/shell/keyboard';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { cancelAndOk } from '../../core/ui/form';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import '../dialog/effect-dialog.css';
import { EditedEffect } from '../dialog/edited-effect';
import { createPresetList } from '../dialog/preset-list';
import '../dialog/presets-bar.css';
import type { EffectEditorFactory } from '../editor';
import { boundForm } from '../form/bound-controls';
import { lastValues, rememberValues } from '../presets';
import { placementParam } from './definitions';
import './dialog.css';
import { fillSelection } from './fill-selection';
import type { Generated } from './generate';
import { PreviewPlayer } from './preview-player';

export interface GeneratorDialogOptions<Values> {
  /** The controls. Default: a form of all parameters. */
  body?: EffectEditorFactory;
  preview?(values: Values, signal: AbortSignal): Promise<Generated>;
}

/**
 * Opens the dialog of a generator, which also asks for the placement if there is a selection. Resolves to the values,
 * or to null if cancelled.
 */
export async function openGeneratorDialog<Values extends EffectValues>(
  app: App,
  generator: EffectDefinition<Values>,
  { body = (context) => boundForm(context, {}), preview }: GeneratorDialogOptions<Values> = {},
): Promise<Values | null> {
  const context = new EditedEffect({ app, def: generator, values: lastValues(app.prefs, generator) });
  const fill = fillSelection(context);
  const player = preview && new PreviewPlayer(app, (signal) => preview(fill.exact(context.values), signal));
  if (player) context.subscribe(player.refresh);
  /** Presets don't change the placement, nor the duration if it is that of the selection. */
  const presetOwner = {
    ...generator,
    get params() {
      return generator.params.filter(
        (param) => param !== placementParam && !(fill.isOn && param.id === 'duration'),
      );
    },
  };
  const answer = showDialog({
    title: generator.name,
    body: buildElement(
      'div.effect-body',
      generator.presets.length > 0 && buildPresetsBar(context, presetOwner),
      buildElement('div.effect-controls', body(context)),
    ),
    footerStart: player?.el,
    className: `fx-dialog ${body.dialogClass ?? ''}`,
    initialFocus: '.effect-controls :is(input:not([type="range"]), select, .hot-number):enabled',
    buttons: cancelAndOk,
  });
  if (player) playOnSpace(player.el.closest<HTMLElement>('.dialog')!, () => player.toggle());
  const accepted = await answer;
  player?.dispose();
  context.close();
  if (!accepted) return null;
  rememberValues(app.prefs, generator, { ...context.values, duration: fill.insertDuration });
  return fill.exact(context.values);
}

function buildPresetsBar(
  context: Parameters<typeof createPresetList>[0],
  generator: EffectDefinition,
): HTMLElement {
  const entry = buildElement('div.entry', { hidden: true });
  const { select, save, remove } = createPresetList(context, entry, generator);
  const label = buildElement('span', { 'aria-hidden': 'true' }, 'Presets:');
  return buildElement('div.presets-bar', label, select, save, remove, entry);
}
