import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import type { AppDocument } from '../../core/documents/document';
import { clamp } from '../../core/numbers';
import { formatHz } from '../../core/ui/plot/frequency-scale';
import { WaveformView } from '../view/waveform-view';
import { showsSpectrum, spectralCommands } from './commands';
import { attachSpectralDisplay } from './display';
import { recordSpectralEdit, restrictEdits } from './edits';
import type { SpectralProcessor } from './masked-edit';
import { getSpectralSelection, setSpectralSelection, syncWithTimeSelection } from './selection';
import { type SpectralSelection, spectralSelectionBounds } from './shapes';
import { isSpectralTool } from './tools';

/** The interface of spectral selections for other features. Without `document`, the active one. */
export interface SpectralEditing {
  selection(document?: AppDocument | null): SpectralSelection | null;
  /** Such as "440 Hz to 1,200 Hz". Empty without a spectral selection. */
  frequencyText(document: AppDocument): string;
  /** Processes the selected frequencies as one undo step. Resolves to false without a spectral selection. */
  apply(document: AudioDocument, label: string, processor: SpectralProcessor): Promise<boolean>;
  clear(document?: AudioDocument | null): void;
  set(document: AudioDocument, selection: SpectralSelection | null): void;
  /** Records an edit without restricting it to the selection. */
  applyRaw(document: AudioDocument, label: string, state: AudioDocument['state']): boolean;
}

declare module '../../core/services' {
  interface AppServices {
    spectral?: SpectralEditing;
  }
}

/** Registers the spectral display, its tools, and the restriction of edits to spectral selections. */
export function registerSpectral(app: App): void {
  const getLayer = attachSpectralDisplay(app);
  WaveformView.extensions.push({
    attach(view) {
      if (view.app !== app) return;
      const { doc } = view;
      doc.on('change', ({ kind }) => {
        if (kind === 'selection' || kind === 'edit' || kind === 'history') syncWithTimeSelection(app, doc);
      });
      restrictEdits(app, doc);
    },
  });

  app.toolProviders.push((tool) => isSpectralTool(tool) && showsSpectrum(app));
  app.on('prefs', (key) => {
    if (key === 'spectralDisplay' && !app.prefs.get(key) && isSpectralTool(app.tool)) app.setTool('time');
    if (key === 'spectralPlaySelected') app.syncGraph();
  });
  app.on('spectral-selection', (document) => {
    if (document === app.active && app.prefs.get('spectralPlaySelected')) app.syncGraph();
  });

  app.commands.register([
    ...spectralCommands,
    {
      id: 'spectral.settings',
      label: 'Spectral Display Settings...',
      enabled: showsSpectrum,
      run: ({ active }) => active && getLayer(active)?.openSettings(),
    },
    deleteFrequencies(app.commands.get('edit.delete')!),
  ]);
  app.spectral = createSpectralEditing(app);
}

function createSpectralEditing(app: App): SpectralEditing {
  return {
    selection: (document = app.active) => getSpectralSelection(app, document),
    frequencyText(document) {
      const bounds = spectralSelectionBounds(getSpectralSelection(app, document));
      // Brush strokes can extend beyond the valid frequencies.
      const format = (frequency: number) => formatHz(clamp(frequency, 0, document.sampleRate / 2));
      return bounds ? `${format(bounds.f0)} to ${format(bounds.f1)}` : '';
    },
    async apply(document, label, processor) {
      const selection = getSpectralSelection(app, document);
      if (!selection) return false;
      return recordSpectralEdit(document, label, async (state, options) => {
        const { applyWithinSpectralSelection } = await import('./masked-edit');
        return applyWithinSpectralSelection(state, selection, processor, options);
      });
    },
    clear(document = activeAudioDocument(app)) {
      if (document) setSpectralSelection(app, document, null);
    },
    set: (document, selection) => setSpectralSelection(app, document, selection),
    applyRaw: (document, label, state) => document.record(label, state),
  };
}

/** Wraps the Delete command: with a spectral selection, it removes these frequencies and keeps the length. */
function deleteFrequencies(deleteCommand: Command): Command {
  return {
    ...deleteCommand,
    enabled: (app, args) =>
      getSpectralSelection(app, app.active) ||
      (deleteCommand.enabled ? deleteCommand.enabled(app, args) : true),
    run(app, args) {
      const document = activeAudioDocument(app);
      if (!document || !getSpectralSelection(app, document)) return deleteCommand.run(app, args);
      return app.spectral!.apply(document, deleteCommand.label as string, 0);
    },
  };
}
