import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { build, preview } from 'vite';
import { chromiumFlags, findChromium } from '../scripts/tools.js';

/** Builds a module of `bench/pages/` like the program, runs its `run` in a browser, and returns the result. */
export async function runInBrowser<Result>(page: string): Promise<Result> {
  const outDir = await mkdtemp(join(tmpdir(), 'quavelle-bench-'));
  await build({
    logLevel: 'warn',
    build: {
      outDir,
      emptyOutDir: true,
      // The program has a single style sheet, which its HTML page loads. These pages have none.
      cssCodeSplit: true,
      rolldownOptions: {
        input: `bench/pages/${page}.ts`,
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: 'page.js' },
      },
    },
  });
  const server = await preview({ build: { outDir }, preview: { port: 0 }, logLevel: 'warn' });
  // With a profile on the disk. Without one, browsers keep stored files in memory and limit their size.
  const profile = await mkdtemp(join(tmpdir(), 'quavelle-profile-'));
  const options = { executablePath: findChromium(), args: chromiumFlags };
  const browser = await chromium.launchPersistentContext(profile, options);
  try {
    const tab = await browser.newPage();
    await tab.route('**/empty', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
    await tab.goto(`${server.resolvedUrls?.local[0]}empty`);
    await tab.mouse.click(1, 1);
    // As text, since Vite's module runner would transform the import in a function.
    return await tab.evaluate<Result>(`import('/page.js').then((module) => module.run())`);
  } finally {
    await browser.close();
    await server.close();
    for (const folder of [outDir, profile]) await rm(folder, { recursive: true });
  }
}
