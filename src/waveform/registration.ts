import type { AudioDocument } from '../audio/audio-document';
import type { App } from '../core/app';
import { switchCommand } from '../core/setting-switch';
import { createEditorPanel } from '../core/shell/editor-stage';
import { submenus } from '../core/submenus';
import type { MenuEntry } from '../core/ui/menu-items';
import { channelCommands, channelMenuItems } from './commands/channels';
import { clipboardCommands } from './commands/clipboard';
import { editCommands } from './commands/edit';
import { newFileCommand } from './commands/new-file';
import { sampleTypeCommands } from './commands/sample-type';
import { selectionCommands } from './commands/selection';
import { viewCommands } from './commands/view';
import { buildFileGraph, frameAfterEdit } from './file-graph';
import { PreviewEditor } from './preview/preview-editor';
import { WaveformView } from './view/waveform-view';

/** Registers the editor of audio files and its commands. */
export function registerEditor(app: App): void {
  app.commands.register([
    newFileCommand,
    ...editCommands,
    ...clipboardCommands,
    ...selectionCommands,
    ...sampleTypeCommands,
    ...channelCommands,
    ...viewCommands,
    switchCommand('view.previewEditor', 'Show Preview Editor', 'previewEditor'),
  ]);
  submenus.channelMenuItems = channelMenuItems;
  app.registerDocumentKind('audio', {
    view: (_, document) => new WaveformView(app, document as AudioDocument),
    graph: buildFileGraph,
    frameAfterEdit,
    tools: app.waveformTools,
  });
  app.registerPanel({
    id: 'editor',
    title: ({ active }) => (active ? `Editor: ${active.name}` : 'Editor'),
    label: 'Editor',
    create: () => createEditorPanel(app, new PreviewEditor(app).el),
    menu: editorMenu,
    closable: false,
  });
  app.on('active', () => app.dock?.render());
  app.on('doc-change', (document, { kind }) => {
    if (kind === 'rename' && document === app.active) app.dock?.render();
  });
}

function editorMenu({ active, documents }: App): MenuEntry[] {
  const open = documents.map(
    (document): MenuEntry => ({
      label: document.name,
      translate: 'no',
      checked: document === active,
      run: (app) => app.activate(document),
    }),
  );
  return [
    ...open,
    '-',
    { label: 'Close File', enabled: active !== null, run: (app) => app.closeDocument(active) },
    { label: 'Close All Files', enabled: open.length > 0, run: (app) => app.commands.run('file.closeAll') },
  ];
}
