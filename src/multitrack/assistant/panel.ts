import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import { announce } from '../../core/ui/toast';
import { audioTypes } from '../../session/assistant/choices';
import type { AudioType } from '../../session/assistant/settings';
import type { EditableTarget } from './controls';
import { type AssistantEditor, createAssistantEditor } from './editor';
import { AssistantEdits, typeLabel } from './edits';
import './panel.css';
import { FilePreview } from './preview';
import { type AssistantTarget, assistantTarget, type ClipsTarget, type FileTarget } from './target';
import { AssistantTasks } from './tasks';

/** The Sound Assistant panel. Clips or a file first get an audio type, which determines the available settings. */
export function createAssistantPanel(app: App): PanelInstance {
  const el = buildElement('div.assistant-panel');
  const { redraw, show, hide } = redrawWhileShown(draw);
  const preview = new FilePreview(app);
  const edits = new AssistantEdits(app, preview, redraw);
  const tasks = new AssistantTasks(app, edits, preview, redraw);
  /** The editor is reused while its key stays the same, to keep the focus and the scroll position. */
  let shown: { readonly key: string; readonly editor: AssistantEditor | null } | null = null;

  function draw(): void {
    const target = assistantTarget(app);
    const key = keyOf(target);
    if (shown?.key !== key) {
      const top = el.querySelector('.assistant-scroll')?.scrollTop ?? 0;
      const editor = isEditable(target)
        ? createAssistantEditor(app, target, { edits, tasks, preview, clear })
        : null;
      shown = { key, editor };
      el.replaceChildren(editor?.el ?? buildUntyped(target));
      if (isEditable(target)) editor!.show(target);
      el.querySelector('.assistant-scroll')?.scrollTo({ top });
    } else if (isEditable(target)) shown.editor!.show(target);
  }

  function buildUntyped(target: AssistantTarget): HTMLElement {
    if (target.mode === 'none') return buildElement('p.empty-state', app.panels.get('assistant')?.hint);
    if (target.mode === 'session-empty') {
      const hint = 'Select one or more clips to assign an audio type and adjust their sound.';
      return buildElement('p.empty-state', hint);
    }
    return buildTypeChooser(target, assign, clear);
  }

  function assign(type: AudioType): void {
    edits.assign(type);
    drawWithFocus('section input');
    announce(`Audio type set to ${typeLabel(type)}`);
  }

  function clear(): void {
    edits.clear();
    drawWithFocus('.type-buttons button');
    announce('Audio type cleared');
  }

  /**
   * Redraws the panel. If one of its buttons had the focus, moves it to another element. After a click, the focus stays
   * in the document, so that Space plays.
   */
  function drawWithFocus(next: string): void {
    const hadFocus = el.querySelector('button:focus') !== null;
    draw();
    if (hadFocus) el.querySelector<HTMLElement>(next)?.focus();
  }

  app.on('active', redraw);
  app.on('documents', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && ['clip-selection', 'edit', 'history', 'selection'].includes(kind))
      redraw();
  });
  app.on('prefs', (key) => {
    if (key === 'soundAssistantPresets') redraw();
  });
  return { el, show, hide, focus: () => el.querySelector<HTMLElement>('button, input, select')?.focus() };
}

function isEditable(target: AssistantTarget): target is EditableTarget {
  return 'settings' in target && target.settings !== null;
}

function keyOf(target: AssistantTarget): string {
  if (target.mode === 'none') return 'none';
  const { mode, doc } = target;
  if (mode === 'session-empty') return `${mode} ${doc.id}`;
  const clips = mode === 'session' ? `${target.ids.join()} ${target.mixed}` : '';
  return `${doc.id} ${clips} ${target.type}`;
}

function buildTypeChooser(
  target: ClipsTarget | FileTarget,
  assign: (type: AudioType) => void,
  clear: () => void,
): HTMLElement {
  const isFile = target.mode === 'file';
  const hint = isFile
    ? 'Tasks you turn on can be previewed during playback and applied to the selection or the whole file.'
    : 'Settings are stored on the clips and play back in real time. Mixdowns and exports include them.';
  const buttons = audioTypes.map(({ id, icon, label }) =>
    buildElement('button.button', { type: 'button', onclick: () => assign(id) }, createIcon(icon, 20), label),
  );
  return buildElement(
    'div.type-chooser',
    buildElement('p', questionFor(target)),
    buildElement('div.type-buttons', { role: 'group', 'aria-label': 'Audio type' }, buttons),
    !isFile && target.mixed && buildButton('Clear Audio Types', clear),
    buildElement('p.hint', hint),
  );
}

function questionFor(target: ClipsTarget | FileTarget): string {
  if (target.mode === 'file') return 'Choose an audio type for this audio file:';
  const { ids, mixed } = target;
  if (mixed) return 'The selected clips have different audio types. Choose one type for all of them:';
  const clips = ids.length === 1 ? 'the selected clip' : `the ${ids.length} selected clips`;
  return `Choose an audio type for ${clips}:`;
}
