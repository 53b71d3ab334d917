import { defineConfig } from 'vite';
import { pageScripts } from './scripts/page-scripts.js';

export default defineConfig({
  base: './',
  worker: { format: 'es' },
  // Only a worker imports it, so the development server would find it late and load the page anew.
  optimizeDeps: { include: ['wasm-media-encoders'] },
  plugins: [pageScripts()],
  build: {
    target: 'es2023',
    chunkSizeWarningLimit: 900,
    // A worklet or the DSP module inside a data: address could not be loaded by the audio thread.
    assetsInlineLimit: 0,
    // One script, so that a page that stays open all day can still save when its server is gone or has a new version.
    rolldownOptions: { output: { codeSplitting: false } },
  },
});
