import { build } from 'vite';
import { root } from './steps.js';

/** Blocking scripts, by the file name under which the page loads them. */
const entries = new Map([
  ['host-bridge.js', 'src/host/bridge-script.ts'],
  ['device-storage.js', 'src/host/storage-script.ts'],
]);

/** Bundles these entries as classic scripts, since browsers defer modules until the page is parsed. */
export function pageScripts() {
  return {
    name: 'page-scripts',
    /** @param {import('vite').ViteDevServer} server */
    configureServer({ middlewares }) {
      middlewares.use(async (request, response, next) => {
        const entry = entries.get(request.url?.slice(1) ?? '');
        if (!entry) return next();
        response.setHeader('Content-Type', 'text/javascript; charset=utf-8');
        response.end(await bundle(entry));
      });
    },
    /** @this {import('vite').Rollup.PluginContext} */
    async generateBundle() {
      for (const [fileName, entry] of entries) {
        this.emitFile({ type: 'asset', fileName, source: await bundle(entry) });
      }
    },
  };
}

/** @param {string} entry */
async function bundle(entry) {
  const built = await build({
    root,
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { write: false, target: 'es2023', lib: { entry, formats: ['iife'], name: 'pageScript' } },
  });
  const [{ output }] = /** @type {import('vite').Rollup.RollupOutput[]} */ (built);
  return output[0].code;
}
