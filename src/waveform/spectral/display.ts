import type { App } from '../../core/app';
import type { AppDocument } from '../../core/documents/document';
import { failureText } from '../../core/failure-text';
import { LazyModule } from '../../core/lazy-module';
import { WaveformView } from '../view/waveform-view';
import type { SpectralLayer } from './layer';

/** The lazily loaded module that draws spectrograms. */
export const spectralLayerModule = new LazyModule(async () => (await import('./layer')).SpectralLayer);

/** Adds a spectral display to every waveform view. Returns a function that finds the display of a document. */
export function attachSpectralDisplay(app: App): (document: AppDocument) => SpectralLayer | undefined {
  const layers = new Map<AppDocument, SpectralLayer>();
  /** Views that get their layer when the module is loaded. */
  const viewsWithoutLayer = new Set<WaveformView>();

  function addLayers(Layer: typeof SpectralLayer): void {
    for (const view of viewsWithoutLayer) {
      const layer = new Layer(view);
      view.layers.push(layer);
      layer.sync();
      layers.set(view.doc, layer);
    }
    viewsWithoutLayer.clear();
  }

  function loadIfShown(): void {
    if (!app.prefs.get('spectralDisplay')) return;
    if (spectralLayerModule.module) addLayers(spectralLayerModule.module);
    else
      spectralLayerModule
        .load()
        .then(addLayers)
        .catch((error) => app.notify(failureText(error), { error: true }));
  }

  WaveformView.extensions.push({
    attach(view) {
      if (view.app !== app) return;
      viewsWithoutLayer.add(view);
      view.doc.once('close', () => {
        viewsWithoutLayer.delete(view);
        layers.delete(view.doc);
      });
      loadIfShown();
    },
  });
  app.on('prefs', (key) => {
    if (key === 'spectralDisplay') loadIfShown();
  });
  loadIfShown();
  return (document) => layers.get(document);
}
