import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { playOnSpace } from '../../core/shell/keyboard';
import { createTabs } from '../../core/ui/controls/tabs';
import { type DialogButton, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { beforeEachPress, ignoreWhileRunning } from '../../core/ui/presses';
import { initialRoute, rememberRoute } from '../../effects/channel-route';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import { isRealtime } from '../../effects/registry';
import type { ChannelRoute } from '../../engine/mix/chain';
import { chooseEffectEditor } from '../choose-editor';
import { boundForm } from '../form/bound-controls';
import { groupParamSections } from '../form/param-sections';
import { lastValues } from '../presets';
import { placeBesideSelection } from './beside-selection';
import { EditedEffect } from './edited-effect';
import './effect-dialog.css';
import { createPresetsBar } from './presets-bar';
import { createPreviewBar } from './preview-bar';

export interface EffectDialogOptions {
  /** "apply" answers with values that were chosen; "edit" tells every change at once. Default "apply". */
  mode?: 'apply' | 'edit';
  /** Default: those that were applied last. */
  values?: EffectValues;
  title?: string;
  applyLabel?: string;
  /** Whether the effect is on at first. */
  enabled?: boolean;
  onChange?(values: EffectValues): void;
  /** Called in mode "edit" when the effect is switched on or off. */
  onPower?(on: boolean): void;
  /** Called for each press on a control and each key, before they act. */
  onPress?(): void;
  /** What the effect is tried on. Default: the active audio file. */
  doc?: AudioDocument | null;
  /** The slot of a rack that is edited, behind the track or the clip that has it. */
  slotId?: string;
  /** Takes the chosen channels. Without it, channels cannot be chosen. */
  routing?: { route?: ChannelRoute | null };
}

/** What is being set up for a file right now, for whoever shows what it would do. */
export interface EffectDraft {
  readonly def: EffectDefinition;
  readonly values: EffectValues;
  readonly doc: AudioDocument;
}

declare module '../../core/services' {
  interface AppEvents {
    /** An effect's dialog has opened over a file, its values have changed, or it has closed. */
    'effect-values': [draft: EffectDraft | null];
  }
}

const spectralNote = 'Apply keeps to the selected frequencies.';

/** Sets up an effect while it is heard. Answers with the values in mode "apply", and with null for a dismissal. */
export const openEffectDialog = ignoreWhileRunning(setUpEffect);

async function setUpEffect(
  app: App,
  def: EffectDefinition,
  options: EffectDialogOptions = {},
): Promise<EffectValues | null> {
  const { mode = 'apply', doc = activeAudioDocument(app), slotId, routing, onChange } = options;
  const { values = lastValues(app.prefs, def), enabled = true } = options;
  const applies = mode === 'apply';
  const effect = new EditedEffect({ app, def, values, doc, slotId });
  const channels = doc?.channelCount ?? 2;
  const route = applies && routing && doc && channels === 2 ? initialRoute(def.id, doc.channelMask) : null;

  const { el: previewBar, preview } = createPreviewBar(effect, {
    inChain: applies,
    power: enabled,
    route,
    onPower: applies ? undefined : options.onPower,
  });

  const editor = chooseEffectEditor(def);
  const hasSpectralSelection = routing && !def.measureOnly && app.spectral?.selection(doc);
  const body = buildElement(
    'div.effect-body',
    createPresetsBar(effect, preview),
    hasSpectralSelection &&
      buildElement('p.note', isRealtime(def) ? `${spectralNote} The preview plays all.` : spectralNote),
    buildControls(effect, editor?.(effect) ?? null, editor?.hides),
  );

  if (options.onPress) for (const part of [body, previewBar]) beforeEachPress(part, options.onPress);

  /** A file that is still being loaded may change the values when the dialog has closed. */
  let isOpen = true;
  const emitDraft = () => {
    if (isOpen && applies && doc) app.emit('effect-values', { def, values: effect.values, doc });
  };
  effect.subscribe((changed) => {
    onChange?.(changed);
    emitDraft();
  });
  emitDraft();

  const buttons: DialogButton[] =
    applies && !def.measureOnly
      ? [
          { label: 'Close', value: null },
          { label: options.applyLabel ?? 'Apply', value: true, primary: true },
        ]
      : [{ label: 'Close', value: null, primary: true }];
  const answer = showDialog({
    title: options.title ?? `Effect - ${def.name}`,
    body,
    buttons,
    footerStart: previewBar,
    className: `fx-dialog ${def.layout?.wide ? 'fx-wide' : ''} ${editor?.dialogClass ?? ''}`,
    // Not on a plain button, such as the one that captures a noise print: the first Space is to play.
    initialFocus:
      '.param-form :is(input:not([type=radio]:not(:checked)), select, .hot-number):enabled, .effect-editor button[role]:enabled',
  });
  const dialog = body.closest<HTMLElement>('.dialog')!;
  if (preview.available) playOnSpace(dialog, () => preview.toggle());
  if (applies) placeBesideSelection(app, dialog);
  const accepted = await answer;

  isOpen = false;
  if (applies && doc) app.emit('effect-values', null);
  effect.close();
  if (!accepted) return null;
  if (routing && preview.route) {
    routing.route = preview.route;
    rememberRoute(def.id, preview.route, doc?.channelMask);
  }
  return effect.values;
}

/** The effect's editor over its form, or both on the pages that the effect's layout has. */
function buildControls(
  effect: EditedEffect,
  editor: HTMLElement | null,
  hides: true | readonly string[] = [],
): HTMLElement {
  const { params, layout } = effect.def;
  const framed = editor && buildElement('div.effect-editor', editor);

  if (!layout?.tabs) {
    const hidden = (id: string) => hides === true || hides.includes(id);
    const shown = params.map((param) => (hidden(param.id) ? { ...param, hidden: true } : param));
    return buildElement('div.effect-controls', framed, boundForm(effect, { params: shown }));
  }
  const pages = layout.tabs.map(({ label, sections = [], editor: withEditor }) => ({
    label,
    content: buildElement('div.effect-controls', withEditor && framed, boundForm(effect, { sections })),
  }));
  const named = layout.tabs.flatMap(({ sections = [] }) => sections);
  const others = groupParamSections(params).flatMap(({ name }) => (named.includes(name) ? [] : [name]));
  return buildElement(
    'div.effect-controls',
    createTabs(pages),
    others.length > 0 && boundForm(effect, { sections: others }),
  );
}
