import type { AudioDocument } from '../../audio/audio-document';
import { buildButton } from '../../core/ui/button';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { announce } from '../../core/ui/toast';
import type { EffectDialogContext } from '../editor';
import { fxBar } from '../form/bound-controls';
import { runWithButton } from './task-button';

export interface ReferenceBarOptions {
  /** The document's property for the reference. */
  readonly kind: 'noisePrint' | 'soundModel';
  /** The command that learns the reference from the selection. */
  readonly capture: { readonly command: string; readonly label: string; readonly title: string };
  readonly save: {
    readonly label: string;
    readonly title?: string;
    file(doc: AudioDocument): { readonly data: Blob; readonly name: string };
  };
  readonly load: {
    readonly label: string;
    readonly title?: string;
    /** The accepted file types. Default: audio. */
    readonly accept?: string;
    /** Reads the reference from a file into the document. */
    read(file: File, doc: AudioDocument): Promise<void>;
    /** The announcement of success, and the fallback message for errors. */
    readonly done: string;
    readonly failure: string;
  };
  status(doc: AudioDocument | null): string;
}

/** Creates a bar to capture, load and save the reference sound that an effect needs: a noise print or a sound model. */
export function createReferenceBar(
  { app, doc, onClose }: EffectDialogContext,
  { kind, capture, save, load, status }: ReferenceBarOptions,
): HTMLElement {
  const captureButton = buildButton(
    capture.label,
    () => runWithButton(app, captureButton, () => app.commands.run(capture.command)),
    { title: capture.title, disabled: !doc },
  );
  const saveButton = buildIconButton('download', save.label, {
    title: save.title,
    onclick() {
      const { data, name } = save.file(doc!);
      return runWithButton(app, saveButton, () => app.files!.downloadBlob(data, name));
    },
  });
  const loadButton = buildIconButton('folder-open', load.label, {
    title: load.title,
    disabled: !doc,
    onclick: () =>
      runWithButton(
        app,
        loadButton,
        async () => {
          const { accept = app.files!.audioFileAccept } = load;
          const [file] = await app.files!.pickLocalFiles({ accept, multiple: false });
          if (!file) return;
          await load.read(file, doc!);
          doc!.emit('change', { kind });
          announce(load.done);
        },
        load.failure,
      ),
  });
  const text = buildElement('span.note', { role: 'status' });
  const show = () => {
    text.textContent = status(doc);
    saveButton.disabled = !doc?.[kind];
  };
  if (doc) onClose(doc.on('change', (change) => change.kind === kind && show()));
  show();
  return fxBar(captureButton, buildElement('span', saveButton, loadButton), text);
}
