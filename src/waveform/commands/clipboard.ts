import { audioCommand, hasSelection, isNotRecording } from '../../audio/audio-command';
import type { AudioDocument } from '../../audio/audio-document';
import {
  type AudioClipboard,
  copyToClipboard,
  isAudioClipboard,
  newDocumentFromClip,
  pasteClipboardMarkers,
} from '../../audio/clipboard';
import { conformClip } from '../../audio/conform-clip';
import { replaceRange } from '../../audio/edits';
import type { App } from '../../core/app';
import { type Command, UserError } from '../../core/command';
import { stripExtension } from '../../core/file-names';
import { deleteSelection } from './edit';

export const clipboardCommands: Command[] = [
  audioCommand({
    id: 'edit.cut',
    label: 'Cut',
    enabled: hasSelection,
    run(document, app) {
      app.clipboard = copyToClipboard(app, document);
      return deleteSelection(app, document, 'Cut');
    },
  }),
  audioCommand({
    id: 'edit.copy',
    label: 'Copy',
    enabled: hasSelection,
    run(document, app) {
      app.clipboard = copyToClipboard(app, document);
    },
  }),
  audioCommand({
    id: 'edit.copyToNew',
    label: 'Copy to New',
    enabled: hasSelection,
    run(document, app) {
      newDocumentFromClip(app, copyToClipboard(app, document), `${stripExtension(document.name)} Copy`);
    },
  }),
  audioCommand({
    id: 'edit.paste',
    label: 'Paste',
    enabled: (_, app) => isAudioClipboard(app.clipboard),
    run: (document, app) => paste(app, document, app.clipboard as AudioClipboard),
  }),
  audioCommand({
    id: 'edit.mixPaste',
    label: 'Mix Paste...',
    once: true,
    enabled: isNotRecording,
    run: async (document, app) => (await import('./mix-paste')).pasteMixed(app, document),
  }),
  {
    id: 'edit.pasteToNew',
    label: 'Paste to New',
    afterEdits: true,
    enabled: (app) => isAudioClipboard(app.clipboard),
    run: (app) => void newDocumentFromClip(app, app.clipboard as AudioClipboard),
  },
  ...[1, 2, 3, 4, 5].map(clipboardSlotCommand),
];

async function paste(app: App, document: AudioDocument, clipboard: AudioClipboard): Promise<void> {
  const clip = await conformClip(clipboard, document);
  if (!clip) return;
  if (clip.channels[0].length === 0)
    throw new UserError('What was copied is too short for this sample rate.');
  // Read after `await`: the document may have changed while the clip was resampled.
  const { state, selection, cursor, channelMask } = document;
  const [start, end] = document.hasSelection ? [selection.start, selection.end] : [cursor, cursor];
  const pasted = replaceRange(state, start, end, clip, channelMask);
  await document.apply('Paste', channelMask ? pasted : pasteClipboardMarkers(app, pasted, clipboard, start), {
    selection: { start, end: start + clip.channels[0].length },
    cursor: start,
  });
}

function clipboardSlotCommand(number: number): Command {
  return {
    id: `edit.clipboard${number}`,
    label: `Clipboard ${number}`,
    afterEdits: true,
    checked: (app) => app.clipboardIndex === number - 1,
    run(app) {
      app.clipboardIndex = number - 1;
      app.setStatus(`Clipboard ${number} is now active${app.clipboard ? '' : ' (empty)'}`);
      app.emit('clipboard');
    },
  };
}
