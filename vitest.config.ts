import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { chromiumFlags, findChromium } from './scripts/tools.js';

export default defineConfig({
  test: {
    // Generous, so that a busy machine fails nothing that works.
    testTimeout: 30_000,
    projects: [
      {
        // Pure code: *.test.ts beside what it tests.
        extends: './vite.config.ts',
        test: {
          name: 'node',
          environment: 'node',
          include: ['{src,dsp,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
        },
      },
      {
        // What touches the page, storage, sound or GPU: *.browser.test.ts.
        extends: './vite.config.ts',
        test: {
          name: 'browser',
          include: ['src/**/*.browser.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium(), args: chromiumFlags } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
