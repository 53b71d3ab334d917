import { defineConfig } from 'vite';
import { notices } from './scripts/notices.js';
import { pageScripts } from './scripts/page-scripts.js';
import { preloadScripts } from './scripts/preload-scripts.js';

export default defineConfig({
  base: './',
  worker: { format: 'es' },
  // Only workers import these. The development server would discover them late, and reload the page.
  optimizeDeps: {
    include: ['@wasm-audio-decoders/ogg-vorbis', 'mediabunny', 'mpg123-decoder', 'opus-decoder'],
  },
  plugins: [pageScripts(), preloadScripts(), notices()],
  build: {
    target: 'es2023',
    // The initial script, about 260 KB compressed. Everything that new windows don't show is lazily loaded.
    chunkSizeWarningLimit: 765,
    // A worklet or the DSP module inside a data: address could not be loaded by the audio thread.
    assetsInlineLimit: 0,
    // A single style sheet. Otherwise, those of lazily loaded dialogs could be missing while the server is offline.
    cssCodeSplit: false,
  },
});
