import type { App } from '../../core/app';
import { type Command, hasDocument } from '../../core/command';
import type { AppDocument } from '../../core/documents/document';
import { markerEdges } from '../../core/documents/markers';
import { promptText } from '../../core/ui/dialog';
import { jumpPlayheadTo, seekTo } from '../playhead';
import { clampToDocument, nudgeStep, reveal, viewSpan } from './steps';

/** A stop that is this close before the playhead is skipped, so that Previous also works during playback. */
const previousToleranceSeconds = 0.05;

/** Commands that move the playhead of the active document. */
export const playheadCommands: Command[] = [
  {
    id: 'transport.left',
    label: 'Move Playhead Left',
    autoRepeats: true,
    enabled: hasDocument,
    run: (app) => movePlayheadTo(app, app.playhead - nudgeStep(app)),
  },
  {
    id: 'transport.right',
    label: 'Move Playhead Right',
    autoRepeats: true,
    enabled: hasDocument,
    run: (app) => movePlayheadTo(app, app.playhead + nudgeStep(app)),
  },
  { id: 'transport.jumpToTime', label: 'Jump to Time...', enabled: hasDocument, run: askForTime },
  {
    ...jumpCommand('transport.previous', 'Move Playhead to Previous', ({ playhead, active }) => {
      const limit = playhead - previousToleranceSeconds * active!.sampleRate;
      return Math.max(0, ...stops(active!).filter((frame) => frame < limit));
    }),
    autoRepeats: true,
  },
  {
    ...jumpCommand('transport.next', 'Move Playhead to Next', ({ playhead, active }) =>
      Math.min(active!.length, ...stops(active!).filter((frame) => frame > playhead + 1)),
    ),
    autoRepeats: true,
  },
  jumpCommand('transport.toStart', 'Move Playhead to Beginning', () => 0),
  jumpCommand('transport.toEnd', 'Move Playhead to End', ({ active }) => active!.length),
  selectionEdgeCommand('transport.toInPoint', 'Move Playhead to In Point', 'start'),
  selectionEdgeCommand('transport.toOutPoint', 'Move Playhead to Out Point', 'end'),
  pageCommand('transport.pageLeft', 'Move Playhead Page Left', -1),
  pageCommand('transport.pageRight', 'Move Playhead Page Right', 1),
  windCommand('transport.rewind', 'Rewind', -1),
  windCommand('transport.forward', 'Fast Forward', 1),
];

/** Moves the playhead. Unlike `jumpPlayheadTo`, also beyond a session's last clip. */
function movePlayheadTo(app: App, frame: number): void {
  const document = app.active!;
  const target = clampToDocument(document, frame);
  seekTo(app, target);
  reveal(document, target);
}

async function askForTime(app: App): Promise<void> {
  const { active: document } = app;
  const read = (text: string) => app.parseTime(text, document!.sampleRate);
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

/** The stops of the commands Previous and Next, apart from both ends of the document. */
function stops({ state, selection, hasSelection }: AppDocument): number[] {
  return [...markerEdges(state?.markers ?? []), ...(hasSelection ? [selection.start, selection.end] : [])];
}

function jumpCommand(id: string, label: string, target: (app: App) => number): Command {
  return { id, label, enabled: hasDocument, run: (app) => jumpPlayheadTo(app, target(app)) };
}

function selectionEdgeCommand(id: string, label: string, edge: 'start' | 'end'): Command {
  return {
    id,
    label,
    enabled: ({ active }) => active?.hasSelection,
    run: (app) => jumpPlayheadTo(app, app.active!.selection[edge]),
  };
}

function pageCommand(id: string, label: string, direction: 1 | -1): Command {
  return {
    id,
    label,
    autoRepeats: true,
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

/** Moves by a second per press, and by less while the button is held, which repeats the command many times a second. */
function windCommand(id: string, label: string, direction: 1 | -1): Command {
  return {
    id,
    label,
    autoRepeats: true,
    enabled: hasDocument,
    run: (app, args) =>
      jumpPlayheadTo(app, app.playhead + direction * (args?.shuttle ? 0.25 : 1) * app.active!.sampleRate),
  };
}
