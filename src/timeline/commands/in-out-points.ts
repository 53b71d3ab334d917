import type { App } from '../../core/app';
import { type Command, hasDocument } from '../../core/command';
import { clampToDocument, nudgeStep, reveal } from './steps';

export type Edge = 'start' | 'end';

/** Commands that move the edges of the selection separately. */
export const inOutPointCommands: Command[] = [
  ...edgeCommands('start', 'inPoint', 'In Point'),
  ...edgeCommands('end', 'outPoint', 'Out Point'),
  {
    id: 'edit.setInPoint',
    label: 'Set In Point to Playhead',
    afterEdits: true,
    enabled: hasDocument,
    run({ active, playhead }) {
      const { end } = active!.selection;
      const start = Math.round(playhead);
      // After a session's last clip, there is still space to record in.
      const last =
        start < active!.length ? active!.length : clampToDocument(active!, Number.POSITIVE_INFINITY);
      active!.setSelection(start, active!.hasSelection && end > start ? end : last);
    },
  },
  {
    id: 'edit.setOutPoint',
    label: 'Set Out Point to Playhead',
    afterEdits: true,
    enabled: hasDocument,
    run({ active, playhead, transport }) {
      const { start } = active!.selection;
      const end = Math.round(playhead);
      // At the end of a recording, an in point can't select anything yet.
      const hasInPoint = active!.hasSelection || transport.isRecordedInto;
      active!.setSelection(hasInPoint && start < end ? start : 0, end);
    },
  },
];

/** An edge of the selection or, without one, the playhead. */
export function edgeFrame({ active, playhead }: App, edge: Edge): number {
  return active!.hasSelection ? active!.selection[edge] : Math.round(playhead);
}

function edgeCommands(edge: Edge, id: string, name: string): Command[] {
  const command = (suffix: string, where: string, target: (app: App) => number): Command => ({
    id: `edit.${id}${suffix}`,
    label: `Move ${name} ${where}`,
    afterEdits: true,
    enabled: hasDocument,
    run: (app) => moveEdgeTo(app, edge, target(app)),
  });
  return [
    { ...command('Left', 'Left', (app) => edgeFrame(app, edge) - nudgeStep(app)), autoRepeats: true },
    { ...command('Right', 'Right', (app) => edgeFrame(app, edge) + nudgeStep(app)), autoRepeats: true },
    command('ToStart', 'to Beginning', () => 0),
    command('ToEnd', 'to End', () => Number.POSITIVE_INFINITY),
  ];
}

/** An edge that is moved past the other one swaps with it. */
function moveEdgeTo(app: App, edge: Edge, frame: number): void {
  const document = app.active!;
  const target = clampToDocument(document, frame);
  const edges = { start: edgeFrame(app, 'start'), end: edgeFrame(app, 'end'), [edge]: target };
  document.setSelection(Math.min(edges.start, edges.end), Math.max(edges.start, edges.end));
  reveal(document, target);
}
