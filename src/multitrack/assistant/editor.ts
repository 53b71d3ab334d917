import type { App } from '../../core/app';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon } from '../../core/ui/icons';
import { type AssistantTask, assistantTaskItems, audioTypes } from '../../session/assistant/choices';
import { createSettingCheck, type EditableTarget } from './controls';
import { createPresetRow } from './presets';
import type { FilePreview } from './preview';
import { buildTaskControls, type SectionContext } from './sections';

export interface AssistantEditor {
  readonly el: HTMLElement;
  show(target: EditableTarget): void;
}

export interface EditorOptions extends Pick<SectionContext, 'edits' | 'tasks'> {
  readonly preview: FilePreview;
  clear(): void;
}

/** Creates the editor for the settings of a type, for clips or for a file. */
export function createAssistantEditor(
  app: App,
  { mode, type }: EditableTarget,
  { edits, tasks, preview, clear }: EditorOptions,
): AssistantEditor {
  const subscribers: ((target: EditableTarget) => void)[] = [];
  const forClips = mode === 'session';
  const context: SectionContext = {
    edits,
    tasks,
    type,
    forClips,
    subscribe: (show) => subscribers.push(show),
  };
  const { icon, label, tasks: sections } = audioTypes.find(({ id }) => id === type)!;
  const count = buildElement('span.clip-count');
  context.subscribe((target) => {
    count.textContent =
      target.mode === 'session' && target.ids.length > 1 ? `${target.ids.length} clips` : '';
  });
  const clearButton = buildButton('Clear Audio Type', clear, {
    title: 'Remove the audio type and its processing',
  });
  const el = buildElement(
    'div.assistant-editor',
    buildElement(
      'div.assistant-scroll',
      buildElement('header', createIcon(icon), buildElement('h2', label), count, clearButton),
      createPresetRow(app, type, context),
      sections.map((task) => buildSection(app, task, context)),
    ),
    !forClips && buildFileFooter(context, preview),
  );
  return {
    el,
    show(target) {
      for (const show of subscribers) show(target);
    },
  };
}

function buildSection(app: App, task: AssistantTask, context: SectionContext): HTMLElement {
  const { prefs } = app;
  const { type, subscribe } = context;
  const { label, hasToggle } = assistantTaskItems[task];
  const key = `${type}.${task}`;
  const body = buildElement('div.section-body', buildTaskControls(task, context));
  const isCollapsed = () => prefs.get('soundAssistantCollapsed')[key] === true;
  const foldButton = buildIconButton('chevron-down', '', {
    onclick() {
      prefs.set('soundAssistantCollapsed', {
        ...prefs.get('soundAssistantCollapsed'),
        [key]: !isCollapsed(),
      });
      updateFold();
    },
  });
  const updateFold = () => {
    const collapsed = isCollapsed();
    body.hidden = collapsed;
    foldButton.ariaLabel = foldButton.title = `${collapsed ? 'Expand' : 'Collapse'} ${label}`;
    foldButton.ariaExpanded = String(!collapsed);
    foldButton.replaceChildren(createIcon(collapsed ? 'chevron-right' : 'chevron-down', 14));
  };
  updateFold();
  const heading = hasToggle
    ? createSettingCheck(context, [task, 'on'], label)
    : buildElement('span.check', label);
  if (hasToggle) {
    subscribe(({ settings }) => {
      const section = settings[task] as { readonly on: boolean } | undefined;
      body.classList.toggle('is-off', !section?.on);
    });
  }
  return buildElement('section', buildElement('div.section-head', foldButton, heading), body);
}

function buildFileFooter({ subscribe, tasks }: SectionContext, preview: FilePreview): HTMLElement {
  const toggle = buildElement(
    'button.button.preview-toggle',
    {
      type: 'button',
      async onclick() {
        if (preview.on) preview.stop();
        else await tasks.preview();
        toggle.ariaPressed = String(preview.on);
      },
    },
    createIcon('headphones'),
    'Preview',
  );
  const range = buildElement('span.range');
  const apply = buildElement(
    'button.button.primary',
    { type: 'button', onclick: () => tasks.applyToFile() },
    'Apply',
  );
  subscribe((target) => {
    toggle.disabled = tasks.busy;
    toggle.ariaPressed = String(preview.on);
    range.textContent = target.doc.hasSelection ? 'Selection' : 'Entire file';
    apply.disabled = target.mode !== 'file' || !tasks.canApply(target);
  });
  return buildElement('footer', toggle, range, apply);
}
