import type { App } from '../core/app';
import type { Command } from '../core/command';
import { hasDocument } from '../core/command';
import type { AppDocument } from '../core/documents/document';
import { promptText } from '../core/ui/dialog';
import { parseTimeText } from '../core/ui/time-format';
import { jumpPlayheadTo, seekTo } from '../timeline/playhead';
import { centreView, isInView } from '../timeline/zoom';

export type Edge = 'start' | 'end';

export const playheadCommands: Command[] = [
  {
    id: 'transport.left',
    label: 'Move Playhead Left',
    enabled: hasDocument,
    run: (app) => movePlayheadTo(app, app.playhead - nudgeStep(app)),
  },
  {
    id: 'transport.right',
    label: 'Move Playhead Right',
    enabled: hasDocument,
    run: (app) => movePlayheadTo(app, app.playhead + nudgeStep(app)),
  },
  { id: 'transport.jumpToTime', label: 'Jump to Time...', enabled: hasDocument, run: askForTime },
  jumpToEdgeCommand('transport.toInPoint', 'Move Playhead to In Point', 'start', 'Q'),
  jumpToEdgeCommand('transport.toOutPoint', 'Move Playhead to Out Point', 'end', 'W'),
  pageCommand('transport.pageLeft', 'Move Playhead Page Left', -1, 'PageUp'),
  pageCommand('transport.pageRight', 'Move Playhead Page Right', 1, 'PageDown'),
  ...edgeCommands('start', 'inPoint', 'In Point'),
  ...edgeCommands('end', 'outPoint', 'Out Point'),
  {
    id: 'edit.setInPoint',
    label: 'Set In Point to Playhead',
    shortcut: 'I',
    enabled: hasDocument,
    run({ active, playhead }) {
      const { end } = active!.selection;
      const start = Math.round(playhead);
      active!.setSelection(start, active!.hasSelection && end > start ? end : active!.length);
    },
  },
  {
    id: 'edit.setOutPoint',
    label: 'Set Out Point to Playhead',
    shortcut: 'O',
    enabled: hasDocument,
    run({ active, playhead }) {
      const { start } = active!.selection;
      const end = Math.round(playhead);
      active!.setSelection(active!.hasSelection && start < end ? start : 0, end);
    },
  },
];

/** An edge of the selection or, without one, the playhead. */
export function edgeFrame({ active, playhead }: App, edge: Edge): number {
  return active!.hasSelection ? active!.selection[edge] : Math.round(playhead);
}

/** How wide the active document is drawn, in pixels. */
export function viewWidth({ currentView }: App): number {
  return currentView?.surface?.clientWidth || 1000;
}

export function viewSpan({ view }: AppDocument): number {
  return view.end - view.start;
}

/** Ten pixels of time, but never more than a twentieth of what is visible. */
function nudgeStep(app: App): number {
  const span = viewSpan(app.active!);
  return Math.max(1, Math.round(Math.min((10 * span) / viewWidth(app), span / 20)));
}

function clampToDocument({ extent, length }: AppDocument, frame: number): number {
  return Math.min(extent ?? length, Math.max(0, Math.round(frame)));
}

function reveal(document: AppDocument, frame: number): void {
  if (!isInView(document, frame)) centreView(document, frame);
}

/** Unlike `jumpPlayheadTo` it also reaches the free time behind a session's last clip. */
function movePlayheadTo(app: App, frame: number): void {
  const document = app.active!;
  const target = clampToDocument(document, frame);
  seekTo(app, target);
  reveal(document, target);
}

/** Moves one edge of the selection. An edge that is moved past the other one changes places with it. */
function moveEdgeTo(app: App, edge: Edge, frame: number): void {
  const document = app.active!;
  const target = clampToDocument(document, frame);
  const edges = { start: edgeFrame(app, 'start'), end: edgeFrame(app, 'end'), [edge]: target };
  document.setSelection(Math.min(edges.start, edges.end), Math.max(edges.start, edges.end));
  reveal(document, target);
}

async function askForTime(app: App): Promise<void> {
  const { active: document, prefs } = app;
  const read = (text: string) =>
    parseTimeText(text, document!.sampleRate, prefs.get('timeFormat'), app.timeOptions());
  const text = await promptText({
    title: 'Jump to Time',
    label: 'Time:',
    value: app.formatTime(app.playhead),
    confirm: 'Jump',
    validate: (typed) =>
      Number.isFinite(read(typed)) ? null : 'Enter a time in the current time display format.',
  });
  if (text !== null && document === app.active) movePlayheadTo(app, read(text));
}

function edgeCommands(edge: Edge, id: string, name: string): Command[] {
  const command = (suffix: string, where: string, target: (app: App) => number): Command => ({
    id: `edit.${id}${suffix}`,
    label: `Move ${name} ${where}`,
    enabled: hasDocument,
    run: (app) => moveEdgeTo(app, edge, target(app)),
  });
  return [
    command('Left', 'Left', (app) => edgeFrame(app, edge) - nudgeStep(app)),
    command('Right', 'Right', (app) => edgeFrame(app, edge) + nudgeStep(app)),
    command('ToStart', 'to Beginning', () => 0),
    command('ToEnd', 'to End', () => Number.POSITIVE_INFINITY),
  ];
}

function jumpToEdgeCommand(id: string, label: string, edge: Edge, shortcut: string): Command {
  return {
    id,
    label,
    shortcut,
    enabled: ({ active }) => active?.hasSelection,
    run: (app) => jumpPlayheadTo(app, app.active!.selection[edge]),
  };
}

function pageCommand(id: string, label: string, direction: 1 | -1, shortcut: string): Command {
  return {
    id,
    label,
    shortcut,
    enabled: hasDocument,
    run(app) {
      const { view } = app.active!;
      const step = direction * viewSpan(app.active!);
      const target = app.playhead + step;
      app.active!.setView(view.start + step, view.end + step);
      jumpPlayheadTo(app, target);
    },
  };
}
