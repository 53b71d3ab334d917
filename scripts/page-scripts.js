import { build } from 'vite';
import { root } from './steps.js';

/** Blocking scripts, by the file name under which the page loads them. */
const entries = new Map([
  ['host-bridge.js', 'src/host/bridge-script.ts'],
  ['device-storage.js', 'src/host/storage-script.ts'],
]);

/**
 * Bundles these entries as classic scripts, since browsers defer modules until the page is parsed.
 *
 * @returns {import('vite').Plugin}
 */
export function pageScripts() {
  return {
    name: 'page-scripts',
    configureServer({ middlewares }) {
      middlewares.use(async (request, response, next) => {
        const entry = entries.get(request.url?.slice(1) ?? '');
        if (!entry) return next();
        response.setHeader('Content-Type', 'text/javascript; charset=utf-8');
        response.end(await bundle(entry));
      });
    },
    async generateBundle() {
      for (const [name, entry] of entries) {
        this.emitFile({ type: 'asset', name, source: await bundle(entry) });
      }
    },
    // Adds a content hash to the names, so that browsers don't combine a new page with cached scripts of an old one.
    transformIndexHtml: {
      order: 'post',
      handler: (html, { bundle = {} }) =>
        Object.values(bundle)
          .filter((file) => file.type === 'asset')
          .filter(({ names }) => entries.has(names[0]))
          .reduce((page, { fileName, names }) => page.replace(`./${names[0]}`, `./${fileName}`), html),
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
