import { defineConfig } from 'vite';
import { notices } from './scripts/notices.js';
import { pageScripts } from './scripts/page-scripts.js';
import { preloadScripts } from './scripts/preload-scripts.js';

export default defineConfig({
  base: './',
  worker: { format: 'es' },
  // Only workers import them, so the development server would find them late and load the page anew.
  optimizeDeps: {
    include: ['@wasm-audio-decoders/ogg-vorbis', 'mediabunny', 'mpg123-decoder', 'opus-decoder'],
  },
  plugins: [pageScripts(), preloadScripts(), notices()],
  build: {
    target: 'es2023',
    // The page's first script: some 260 KB compressed. What new windows don't show is imported on demand.
    chunkSizeWarningLimit: 765,
    // A worklet or the DSP module inside a data: address could not be loaded by the audio thread.
    assetsInlineLimit: 0,
    // The styles of dialogs come with the page, as their scripts do.
    cssCodeSplit: false,
  },
});
