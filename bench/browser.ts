import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { build, preview } from 'vite';
import { chromiumFlags, findChromium } from '../scripts/tools.js';

/** Builds a module of `bench/pages/` as the program is built, and answers with what its `run` returns in a browser. */
export async function runInBrowser<Result>(page: string): Promise<Result> {
  const outDir = await mkdtemp(join(tmpdir(), 'quavelle-bench-'));
  await build({
    logLevel: 'warn',
    build: {
      outDir,
      emptyOutDir: true,
      // The program's one style sheet comes with its page, and these have none.
      cssCodeSplit: true,
      rolldownOptions: {
        input: `bench/pages/${page}.ts`,
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: 'page.js' },
      },
    },
  });
  const server = await preview({ build: { outDir }, preview: { port: 0 }, logLevel: 'warn' });
  // With a profile on the disk: without one, browsers keep files in memory, and only so many.
  const profile = await mkdtemp(join(tmpdir(), 'quavelle-profile-'));
  const options = { executablePath: findChromium(), args: chromiumFlags };
  const browser = await chromium.launchPersistentContext(profile, options);
  try {
    const tab = await browser.newPage();
    await tab.route('**/empty', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
    await tab.goto(`${server.resolvedUrls?.local[0]}empty`);
    await tab.mouse.click(1, 1);
    // As text: the function itself would be changed by the module runner that loads this file.
    return await tab.evaluate<Result>(`import('/page.js').then((module) => module.run())`);
  } finally {
    await browser.close();
    await server.close();
    for (const folder of [outDir, profile]) await rm(folder, { recursive: true });
  }
}
