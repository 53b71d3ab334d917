import { playwright } from '@vitest/browser-playwright';
import type { Plugin } from 'vite';
import { defineConfig } from 'vitest/config';
import { chromiumFlags, findChromium } from './scripts/tools.js';

/** In milliseconds. Long, since tests are slow on a busy machine. */
const testTimeout = 90_000;

/** A page has several threads. With more pages at once, they interrupt each other's audio and video. */
const maxWorkers = '50%';

/** Vitest encodes the path of a test that mocks a module, and fails to find the module if a folder is called "My Music". */
const decodedImporters: Plugin = {
  name: 'decoded-importers',
  enforce: 'pre',
  resolveId(source, importer) {
    if (!importer?.includes('%')) return null;
    const path = decodeURI(importer);
    return this.resolve(source, path.slice(path.lastIndexOf(this.environment.config.root)));
  },
};

export default defineConfig({
  test: {
    projects: [
      {
        // Pure code: *.test.ts beside the tested file.
        extends: './vite.config.ts',
        test: {
          name: 'node',
          testTimeout,
          maxWorkers,
          environment: 'node',
          include: ['{src,dsp,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
        },
      },
      {
        // Code that uses the page, storage, audio or the GPU: *.browser.test.ts.
        extends: './vite.config.ts',
        plugins: [decodedImporters],
        test: {
          name: 'browser',
          testTimeout,
          expect: { poll: { timeout: 15_000 } },
          retry: Number(process.env.TEST_RETRIES ?? 0),
          maxWorkers,
          include: ['src/**/*.browser.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // A desktop window. Tests for other sizes set their own.
            viewport: { width: 1440, height: 900 },
            provider: playwright({ launchOptions: { executablePath: findChromium(), args: chromiumFlags } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
