import { createServer } from 'vite';
import { buildDsp, installPackages } from './steps.js';

installPackages();
buildDsp();
// Uses Vite's module runner, which resolves imports as in the program.
const server = await createServer({
  server: { middlewareMode: true, hmr: false },
  appType: 'custom',
  logLevel: 'warn',
});
await server.ssrLoadModule('/bench/index.ts');
await server.close();
process.exit(0);
