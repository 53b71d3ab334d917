import { defineConfig } from '@playwright/test';
import { chromiumFlags, findChromium } from './scripts/tools.js';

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
    baseURL: `http://localhost:${process.env.JOURNEYS_PORT}`,
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath: findChromium(), args: chromiumFlags },
  },
  // It takes the next free port and says which, so that other checkouts and an `npm start` can run beside it.
  webServer: {
    command: 'npx vite preview --port 4180 --bypass-lock',
    env: { FORCE_COLOR: '' },
    wait: { stdout: /localhost:(?<journeys_port>\d+)/ },
  },
});
