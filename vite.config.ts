import { defineConfig } from 'vite';

export default defineConfig({
  base: './',
  worker: { format: 'es' },
  build: {
    target: 'es2023',
    chunkSizeWarningLimit: 900,
    // A worklet or the DSP module inside a data: address could not be loaded by the audio thread.
    assetsInlineLimit: 0,
  },
});
