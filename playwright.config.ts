import { defineConfig } from '@playwright/test';
import { chromiumFlags, findChromium } from './scripts/tools.js';

export default defineConfig({
  testDir: 'tests/journeys',
  fullyParallel: true,
  // In milliseconds. Long, since tests are slow on a busy machine.
  timeout: 60_000,
  expect: { timeout: 20_000 },
  retries: Number(process.env.TEST_RETRIES ?? 0),
  reporter: [['list'], ['json', { outputFile: 'test-results/journeys.json' }]],
  use: {
    baseURL: `http://localhost:${process.env.JOURNEYS_PORT}`,
    viewport: { width: 1440, height: 900 },
    launchOptions: { executablePath: findChromium(), args: chromiumFlags },
  },
  // Vite uses the next free port and prints it, so that other checkouts and an `npm start` can run at the same time.
  webServer: {
    command: 'npx vite preview --port 4180 --bypass-lock',
    env: { FORCE_COLOR: '' },
    wait: { stdout: /localhost:(?<journeys_port>\d+)/ },
  },
});
