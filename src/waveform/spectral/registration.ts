import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { Command } from '../../core/command';
import type { AppDocument } from '../../core/documents/document';
import { clamp } from '../../core/numbers';
import { formatHz } from '../../core/ui/plot/frequency-scale';
import { WaveformView } from '../view/waveform-view';
import { showsSpectrum, spectralCommands } from './commands';
import { attachSpectralDisplay } from './display';
import { confineEdits, recordSpectralEdit } from './edits';
import { followTimeSelection, getSpectralSelection } from './selection';
import { type SpectralSelection, spectralSelectionBounds } from './shapes';
import { isSpectralTool } from './tools';

/** What other features need to know of spectral selections. */
export interface SpectralEditing {
  selection(document: AppDocument | null): SpectralSelection | null;
  /** "440 Hz to 1,200 Hz", or nothing where no frequencies are selected. */
  frequencyText(document: AppDocument): string;
}

declare module '../../core/services' {
  interface AppServices {
    spectral?: SpectralEditing;
  }
}

/** Attaches the spectral display, its tools, and what edits do with a spectral selection. */
export function registerSpectral(app: App): void {
  const displayOf = attachSpectralDisplay(app);
  WaveformView.extensions.push({
    attach(view) {
      if (view.app !== app) return;
      const { doc } = view;
      doc.on('change', ({ kind }) => {
        if (kind === 'selection' || kind === 'edit' || kind === 'history') followTimeSelection(app, doc);
      });
      confineEdits(app, doc);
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
      run: ({ active }) => active && displayOf(active)?.openSettings(),
    },
    deleteFrequencies(app.commands.get('edit.delete')!),
  ]);
  app.spectral = createSpectralEditing(app);
}

function createSpectralEditing(app: App): SpectralEditing {
  return {
    selection: (document) => getSpectralSelection(app, document),
    frequencyText(document) {
      const bounds = spectralSelectionBounds(getSpectralSelection(app, document));
      // A brush reaches beyond what there is.
      const reached = (frequency: number) => formatHz(clamp(frequency, 0, document.sampleRate / 2));
      return bounds ? `${reached(bounds.f0)} to ${reached(bounds.f1)}` : '';
    },
  };
}

/** Delete takes out the selected frequencies and leaves the time; where none are selected, it deletes as before. */
function deleteFrequencies(before: Command): Command {
  return {
    ...before,
    enabled: (app, args) =>
      getSpectralSelection(app, app.active) || (before.enabled ? before.enabled(app, args) : true),
    run(app, args) {
      const document = activeAudioDocument(app);
      const selection = getSpectralSelection(app, document);
      if (!document || !selection) return before.run(app, args);
      return recordSpectralEdit(document, before.label as string, async (state, options) =>
        (await import('./confine')).removeFrequencies(state, selection, options),
      );
    },
  };
}
