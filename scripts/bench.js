import { createServer } from 'vite';
import { buildDsp, installPackages } from './steps.js';

installPackages();
buildDsp();
// Vite's own module runner, so that the benchmarks load the program's files as the program does.
const server = await createServer({
  server: { middlewareMode: true, hmr: false },
  appType: 'custom',
  logLevel: 'warn',
});
await server.ssrLoadModule('/bench/index.ts');
await server.close();
process.exit(0);
