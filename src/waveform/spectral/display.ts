import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { failureText } from '../../core/failure-text';
import { LazyModule } from '../../core/lazy-module';
import { WaveformView } from '../view/waveform-view';
import type { SpectralLayer } from './layer';

/** What draws spectra. It is fetched when they are first shown. */
export const spectralDisplay = new LazyModule(async () => (await import('./layer')).SpectralLayer);

/** Gives every waveform view its spectral display, and answers with that of a document. */
export function attachSpectralDisplay(app: App): (document: AppDocument) => SpectralLayer | undefined {
  const layers = new Map<AppDocument, SpectralLayer>();
  /** The views that have had no spectrum to show yet. */
  const bare = new Set<WaveformView>();

  function complete(Layer: typeof SpectralLayer): void {
    for (const view of bare) {
      const layer = new Layer(view);
      view.layers.push(layer);
      layer.sync();
      layers.set(view.doc, layer);
    }
    bare.clear();
  }

  function show(): void {
    if (!app.prefs.get('spectralDisplay')) return;
    if (spectralDisplay.module) complete(spectralDisplay.module);
    else
      spectralDisplay
        .load()
        .then(complete)
        .catch((error) => app.notify(failureText(error), { error: true }));
  }

  WaveformView.extensions.push({
    attach(view) {
      if (view.app !== app) return;
      bare.add(view);
      view.doc.once('close', () => {
        bare.delete(view);
        layers.delete(view.doc);
      });
      show();
    },
  });
  app.on('prefs', (key) => {
    if (key === 'spectralDisplay') show();
  });
  show();
  return (document) => layers.get(document);
}
