import { formatDb } from '../../core/decibels';
import { roundTo } from '../../core/numbers';
import { buildButton } from '../../core/ui/button';
import { buildElement, setText } from '../../core/ui/element';
import { buildCheckBox } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { stopTypingKeys } from '../../core/ui/text-keys';
import { formatTimeText } from '../../core/ui/time-format';
import { parseDurationText } from '../../effect-ui/editors/durations';
import {
  type AssistantItemInfo,
  type AssistantTask,
  assistantItemsOf,
  assistantWidthItem,
  audioTypes,
  loudnessTargets,
} from '../../session/assistant/choices';
import { assistantLoudnessGain } from '../../session/assistant/defaults';
import { originalAudio } from '../../session/assistant/original';
import type { AudioType } from '../../session/assistant/settings';
import {
  buildSettingRow,
  createSettingCheck,
  createSettingSelect,
  createSettingSlider,
  type EditableTarget,
  type EditorContext,
} from './controls';
import type { AssistantTasks } from './tasks';

export interface SectionContext extends EditorContext {
  readonly type: AudioType;
  /** Whether clips are edited, which have more settings than files. */
  readonly forClips: boolean;
  readonly tasks: AssistantTasks;
}

/** The controls of a section. */
export function buildTaskControls(task: AssistantTask, context: SectionContext): HTMLElement[] {
  switch (task) {
    case 'loudness':
      return loudnessControls(context);
    case 'duration':
      return durationControls(context);
    case 'ducking':
      return duckingControls(context);
    case 'pan':
      return needsStereo(context, 'Pan', [
        buildSliderRow(context, ['pan', 'value'], { label: 'Pan', min: -100, max: 100, format: panText }),
      ]);
    case 'volume':
      return volumeControls(context);
    default:
      return assistantItemsOf(context.type, task).flatMap((item) => {
        const rows = itemControls(context, task, item);
        return item === assistantWidthItem ? needsStereo(context, item.label, rows) : rows;
      });
  }
}

/** Replaces the controls by a note for mono files, on which they have no effect. */
function needsStereo({ subscribe }: EditorContext, name: string, rows: HTMLElement[]): HTMLElement[] {
  const note = buildElement(
    'p.readout',
    `${name} places sound between left and right, so it needs a stereo file.`,
  );
  subscribe(({ mode, doc }) => {
    const isMono = mode === 'file' && doc.channelCount === 1;
    note.hidden = !isMono;
    for (const row of rows) row.hidden = isMono;
  });
  return [...rows, note];
}

const tenths = (value: number) => value.toFixed(1);

function itemControls(context: EditorContext, task: AssistantTask, item: AssistantItemInfo): HTMLElement[] {
  const { id, label, choice, hasAmount = true, min = 0, max = 10, step = 0.1, unit } = item;
  const path = [task, 'items', id];
  const format = unit ? (value: number) => `${value}${unit}` : tenths;
  const amount = { label: `${label} amount`, min, max, step, format };
  const chosen =
    choice && createSettingSelect(context, [...path, choice.field], choice.label, choice.options);
  const isOn = createSettingCheck(context, [...path, 'on'], label);
  if (!hasAmount) return [buildSettingRow(isOn, ...(chosen ? [chosen] : []))];
  const rows = [buildSettingRow(isOn, ...createSettingSlider(context, [...path, 'amount'], amount))];
  return chosen ? [...rows, buildSettingRow('', chosen)] : rows;
}

function loudnessControls(context: SectionContext): HTMLElement[] {
  const { subscribe } = context;
  const target = createSettingSelect(
    context,
    ['loudness', 'target'],
    'Loudness target',
    loudnessTargets,
    (value) => `${value} LUFS`,
  );
  const readout = buildElement('p.readout', { 'aria-live': 'polite' });
  subscribe((edited) => {
    const { measured } = edited.settings.loudness;
    const several = edited.mode === 'session' && edited.clips.length > 1 ? ' (first clip)' : '';
    const text =
      measured === null
        ? 'Not measured yet. Auto-Match measures the audio and sets the gain.'
        : `Measured ${tenths(measured)} LUFS, gain ${formatDb(assistantLoudnessGain(edited.settings))}${several}`;
    setText(readout, text);
  });
  return [
    buildSettingRow('Target', target),
    buildElement('div.task-row', buildTaskButton(context, 'Auto-Match', 'matchLoudness'), readout),
  ];
}

function durationControls(context: SectionContext): HTMLElement[] {
  const { edits, subscribe, forClips } = context;
  const field = buildNumberField(
    {
      min: 0.1,
      max: 36_000,
      step: 0.1,
      'aria-label': 'Target duration in seconds',
      onkeydown: stopTypingKeys,
      onchange() {
        if (field.valueAsNumber > 0) edits.set(['duration', 'seconds'], roundTo(field.valueAsNumber, 3));
      },
    },
    parseDurationText,
  );
  const readout = buildElement('p.readout');
  subscribe((edited) => {
    if (document.activeElement !== field) field.valueAsNumber = edited.settings.duration?.seconds ?? 30;
    readout.textContent = durationText(edited);
  });
  const button = forClips && buildTaskButton(context, 'Apply Duration', 'applyDurations');
  return [buildSettingRow('Target (s)', field), buildElement('div.task-row', button, readout)];
}

function durationText(edited: EditableTarget): string {
  const { doc } = edited;
  const time = (frames: number) => formatTimeText(frames, doc.sampleRate);
  if (edited.mode === 'file') {
    const [start, end] = doc.editRange();
    return `${doc.hasSelection ? 'Selection' : 'File'} is ${time(end - start)}. Apply stretches it without changing its pitch.`;
  }
  const { firstClip } = edited;
  const now = firstClip.soundAssistant?.duration?.orig ? `, now ${time(firstClip.length)}` : '';
  const original = time(originalAudio(firstClip).length);
  return `Original ${original}${now}. The music is stretched without changing its pitch.`;
}

function duckingControls(context: SectionContext): HTMLElement[] {
  if (!context.forClips) {
    const note = 'Ducking lowers this audio under other clips, so it works on clips in a multitrack session.';
    return [buildElement('p.readout', note)];
  }
  const { edits, subscribe } = context;
  const boxes = audioTypes.map(({ id, label }) => ({ id, ...buildCheckBox(label, false) }));
  const against = buildElement(
    'div.duck-against',
    {
      role: 'group',
      'aria-label': 'Duck against',
      onchange() {
        const ticked = boxes.filter(({ box }) => box.checked).map(({ id }) => id);
        edits.set(['ducking', 'against'], ticked);
      },
    },
    boxes.map(({ el }) => el),
  );
  subscribe(({ settings }) => {
    for (const { id, box } of boxes) box.checked = settings.ducking?.against.includes(id) ?? false;
  });
  const slider = (name: string, label: string, min: number, max: number, step: number, unit: string) => {
    const format = (value: number) => `${step < 10 ? tenths(value) : value}${unit}`;
    return buildSliderRow(context, ['ducking', name], { label, min, max, step, format });
  };
  const note = 'Keyframes are written to the clip volume envelope and follow the clips of the chosen types.';
  return [
    buildSettingRow('Duck against', against),
    slider('sensitivity', 'Sensitivity', 1, 10, 0.1, ''),
    slider('reduce', 'Reduce by', -40, 0, 0.5, ' dB'),
    slider('fade', 'Fades', 0, 3000, 10, ' ms'),
    buildElement(
      'div.task-row',
      buildTaskButton(context, 'Generate Keyframes', 'generateKeyframes'),
      buildElement('p.readout', note),
    ),
  ];
}

function volumeControls(context: SectionContext): HTMLElement[] {
  const level = { label: 'Level', min: -30, max: 15, step: 0.1, format: (value: number) => formatDb(value) };
  const row = buildSliderRow(context, ['volume', 'level'], level);
  return context.forClips ? [row, createSettingCheck(context, ['volume', 'mute'], 'Mute')] : [row];
}

function buildSliderRow(
  context: EditorContext,
  path: readonly string[],
  slider: Parameters<typeof createSettingSlider>[2],
): HTMLElement {
  return buildSettingRow(slider.label, ...createSettingSlider(context, path, slider));
}

function buildTaskButton(
  { subscribe, tasks }: SectionContext,
  label: string,
  task: 'matchLoudness' | 'applyDurations' | 'generateKeyframes',
): HTMLButtonElement {
  const button = buildButton(label, () => tasks[task]());
  subscribe(() => {
    button.disabled = tasks.busy;
  });
  return button;
}

function panText(value: number): string {
  if (value === 0) return 'Center';
  return `${value < 0 ? 'L' : 'R'} ${Math.abs(value)}`;
}
