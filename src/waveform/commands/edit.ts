import { audioCommand, hasSelection, isNotRecording } from '../../audio/audio-command';
import type { AudioDocument } from '../../audio/audio-document';
import { deleteSmoothFrames } from '../../audio/edit-prefs';
import { cropToRange, deleteRange, insertSilence, silenceRange } from '../../audio/edits';
import { applyProcess } from '../../audio/long-edit';
import { invert, reverse } from '../../audio/processing';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';

export const editCommands: Command[] = [
  audioCommand({
    id: 'edit.delete',
    label: 'Delete',
    enabled: hasSelection,
    run: (document, app) => deleteSelection(app, document, 'Delete'),
  }),
  audioCommand({
    id: 'edit.crop',
    label: 'Crop',
    enabled: hasSelection,
    async run(document, app) {
      const { start, end } = document.selection;
      if (playsInSelection(app, document)) app.engine.seek(app.engine.position - start);
      const selection = { start: 0, end: end - start };
      await document.apply('Crop', cropToRange(document.state, start, end), { selection, cursor: 0 });
      document.setView(selection.start, selection.end);
    },
  }),
  audioCommand({
    id: 'edit.insertSilence',
    label: 'Silence...',
    async run(document, app, args) {
      const seconds = Number(args?.seconds);
      const frames = seconds > 0 ? Math.round(seconds * document.sampleRate) : await askDuration(app);
      if (!frames) return;
      const start = document.hasSelection ? document.selection.start : document.cursor;
      return document.apply('Insert Silence', insertSilence(document.state, start, frames), {
        selection: { start, end: start + frames },
      });
    },
  }),
  audioCommand({
    id: 'fx.invert',
    label: 'Invert',
    repeatable: true,
    enabled: isNotRecording,
    run: (document) => applyProcess(document, 'Invert', invert),
  }),
  audioCommand({
    id: 'fx.reverse',
    label: 'Reverse',
    repeatable: true,
    enabled: isNotRecording,
    run: (document) => applyProcess(document, 'Reverse', reverse),
  }),
  audioCommand({
    id: 'fx.silence',
    label: 'Silence',
    repeatable: true,
    enabled: hasSelection,
    run: (document) =>
      document.apply('Silence', silenceRange(document.state, ...document.editRange(), document.channelMask)),
  }),
];

/** Deletes the selection. If only some channels are enabled, silences it in these instead. */
export function deleteSelection(
  app: App,
  document: AudioDocument,
  label: string,
): boolean | Promise<boolean> {
  const { state, selection, channelMask, sampleRate } = document;
  const { start, end } = selection;
  const smooth = deleteSmoothFrames(app, sampleRate);
  if (!channelMask && playsInSelection(app, document)) app.engine.seek(start);
  return document.apply(label, deleteRange(state, start, end, channelMask, { smooth }), {
    selection: { start, end: start },
    cursor: start,
  });
}

/** Whether the playhead is in the selection. Edits that delete or crop the selection then have to move it. */
function playsInSelection({ engine, transport }: App, document: AudioDocument): boolean {
  const { start, end } = document.selection;
  return transport.plays(document) && engine.position >= start && engine.position < end;
}

async function askDuration(app: App): Promise<number | null> {
  const { promptDuration } = await import('../dialogs/duration');
  return promptDuration(app, 'Insert Silence', 'Duration');
}
