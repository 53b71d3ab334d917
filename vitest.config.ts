import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { chromiumFlags, findChromium } from './scripts/tools.js';

/** Generous, so that a busy machine fails nothing that works. */
const testTimeout = 90_000;

/** Tests of real sound, storage and GPUs may lose a race where others share the machine. Developers see each loss. */
const retry = process.env.CI ? 2 : 0;

export default defineConfig({
  test: {
    projects: [
      {
        // Pure code: *.test.ts beside what it tests.
        extends: './vite.config.ts',
        test: {
          name: 'node',
          testTimeout,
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
          testTimeout,
          expect: { poll: { timeout: 15_000 } },
          retry,
          include: ['src/**/*.browser.test.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // A desktop window. What is made for another size sets that itself.
            viewport: { width: 1440, height: 900 },
            provider: playwright({ launchOptions: { executablePath: findChromium(), args: chromiumFlags } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
});
