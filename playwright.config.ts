import { defineConfig } from '@playwright/test';
import { chromiumFlags, findChromium } from './scripts/tools.js';

const port = Number(process.env.PORT ?? 4180);

export default defineConfig({
  testDir: 'tests/journeys',
  fullyParallel: true,
  // Generous, so that a busy machine fails nothing that works.
  timeout: 60_000,
  expect: { timeout: 20_000 },
  retries: process.env.CI ? 2 : 0,
  workers: process.env.CI ? 4 : undefined,
  reporter: [['list'], ['json', { outputFile: 'test-results/journeys.json' }]],
  use: {
    baseURL: `http://localhost:${port}`,
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath: findChromium(), args: chromiumFlags },
  },
  webServer: {
    command: `npx vite preview --port ${port} --strictPort`,
    url: `http://localhost:${port}`,
    reuseExistingServer: false,
  },
});
