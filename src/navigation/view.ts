import type { App } from '../core/app';
import type { Command } from '../core/command';
import { hasDocument } from '../core/command';
import type { Prefs } from '../core/prefs';
import { neighbourTimeFormat } from '../core/ui/time-format';
import { centreView } from '../timeline/zoom';
import { type Edge, edgeFrame, viewSpan, viewWidth } from './playhead';

export const viewCommands: Command[] = [
  scrollCommand('view.scrollLeft', 'Scroll Left', -0.1),
  scrollCommand('view.scrollRight', 'Scroll Right', 0.1),
  scrollCommand('view.scrollPageLeft', 'Scroll Page Left', -1),
  scrollCommand('view.scrollPageRight', 'Scroll Page Right', 1),
  {
    id: 'view.scrollToSelection',
    label: 'Scroll to Selection',
    enabled: ({ active }) => active?.hasSelection,
    run({ active }) {
      const { start, end } = active!.selection;
      centreView(active!, (start + end) / 2);
    },
  },
  {
    id: 'view.scrollToStart',
    label: 'Scroll to Start',
    enabled: hasDocument,
    run: ({ active }) => active!.setView(0, viewSpan(active!)),
  },
  zoomWayInCommand('view.zoomWayInPoint', 'Zoom Way In at In Point', 'start'),
  zoomWayInCommand('view.zoomWayOutPoint', 'Zoom Way In at Out Point', 'end'),
  {
    id: 'view.zoomResetTime',
    label: 'Zoom Reset (Time)',
    enabled: hasDocument,
    run({ active }) {
      const { kind, length, sampleRate } = active!;
      active!.setView(
        0,
        kind === 'session' ? Math.max(length * 1.05, sampleRate * 30) : Math.max(length, sampleRate),
      );
    },
  },
  {
    id: 'view.zoomResetAmp',
    label: 'Zoom Reset (Amplitude)',
    enabled: ({ active }) => active?.setAmp,
    run: ({ active }) => active!.setAmp!(1),
  },
  timeFormatCommand('view.nextTimeFormat', 'Next Time Display Format', 1),
  timeFormatCommand('view.previousTimeFormat', 'Previous Time Display Format', -1),
  displaySwitch('view.waveLayered', 'Layered', 'waveLayered', false),
  displaySwitch('view.waveUniqueColors', 'Uniquely Colored', 'waveUniqueColors', false),
  displaySwitch('view.editorControls', 'Show Editor Panel Controls', 'editorControls', true),
];

/** Shows in the page what its style sheets need to know of the view settings. */
export function followEditorControls({ prefs }: App): void {
  const show = () => {
    document.documentElement.dataset.editorControls = isOn(prefs, 'editorControls', true) ? 'on' : 'off';
  };
  show();
  prefs.on('change', (key) => {
    if (key === 'editorControls') show();
  });
}

/** A check item for a setting without a place among the defaults. */
export function displaySwitch(id: string, label: string, key: string, byDefault: boolean): Command {
  return {
    id,
    label,
    checked: ({ prefs }) => isOn(prefs, key, byDefault),
    run: ({ prefs }) => prefs.set(key, !isOn(prefs, key, byDefault)),
  };
}

function isOn(prefs: Prefs, key: string, byDefault: boolean): boolean {
  const value = prefs.get(key);
  return typeof value === 'boolean' ? value : byDefault;
}

function scrollCommand(id: string, label: string, share: number): Command {
  return {
    id,
    label,
    enabled: hasDocument,
    run({ active }) {
      const { start, end } = active!.view;
      const step = share * (end - start);
      active!.setView(start + step, end + step);
    },
  };
}

/** Four pixels a sample. */
function zoomWayInCommand(id: string, label: string, edge: Edge): Command {
  return {
    id,
    label,
    enabled: hasDocument,
    run: (app) => centreView(app.active!, edgeFrame(app, edge), Math.max(16, Math.round(viewWidth(app) / 4))),
  };
}

function timeFormatCommand(id: string, label: string, step: 1 | -1): Command {
  return {
    id,
    label,
    run(app) {
      const format = neighbourTimeFormat(app.prefs.get('timeFormat'), step);
      app.prefs.set('timeFormat', format.id);
      app.setStatus(`Time display: ${format.label}`);
    },
  };
}
