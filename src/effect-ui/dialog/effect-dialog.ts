import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { playOnSpace } from '../../core/shell/keyboard';
import { beforeEachPress } from '../../core/ui/before-each-press';
import { createTabs } from '../../core/ui/controls/tabs';
import { type DialogButton, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { ignoreWhileRunning } from '../../core/ui/ignore-while-running';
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
  /** "apply" resolves to the chosen values. "edit" reports every change at once. Default: "apply". */
  mode?: 'apply' | 'edit';
  /** Default: the last applied ones. */
  values?: EffectValues;
  title?: string;
  applyLabel?: string;
  /** Whether the effect is initially on. */
  enabled?: boolean;
  onChange?(values: EffectValues): void;
  /** Called in mode "edit" when the effect is switched on or off. */
  onPower?(on: boolean): void;
  /** Called for each press on a control and each key press, before it takes effect. */
  onPress?(): void;
  /** The previewed file. Default: the active audio file. */
  doc?: AudioDocument | null;
  /** The id of the edited rack slot, after that of its track or clip. */
  slotId?: string;
  /** Receives the chosen channel routing. Without it, the routing can't be changed. */
  routing?: { route?: ChannelRoute | null };
}

/** The unapplied settings of an open dialog, for displays that preview their effect. */
export interface EffectDraft {
  readonly def: EffectDefinition;
  readonly values: EffectValues;
  readonly doc: AudioDocument;
}

declare module '../../core/services' {
  interface AppEvents {
    /**
     * The values of an effect dialog for a file: after it has opened, after each change, and null when it has closed.
     */
    'effect-values': [draft: EffectDraft | null];
  }
}

const spectralNote = 'Apply keeps to the selected frequencies.';

/**
 * Opens the dialog of an effect, with a live preview. Resolves to the values in mode "apply", and to null if it was
 * dismissed.
 */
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

  /** An impulse response that is still loading may change the values after the dialog has closed. */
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
    // Skips plain buttons, such as the one that captures a noise print, since Space would press them instead of
    // playing.
    initialFocus:
      '.param-form :is(input:not([type=radio]:not(:checked)), select, .hot-number):enabled, .effect-editor button[role]:enabled',
  });
  const dialog = body.closest<HTMLElement>('.dialog')!;
  if (preview.available) playOnSpace(dialog, () => preview.toggle());
  const closing = new AbortController();
  if (applies) placeBesideSelection(app, dialog, closing.signal);
  const accepted = await answer;

  isOpen = false;
  closing.abort();
  if (applies && doc) app.emit('effect-values', null);
  effect.close();
  if (!accepted) return null;
  if (routing && preview.route) {
    routing.route = preview.route;
    rememberRoute(def.id, preview.route, doc?.channelMask);
  }
  return effect.values;
}

/** The editor above the parameter form, or both on the tabs of the effect's layout. */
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
