import { buildDsp, installPackages, run } from './steps.js';

installPackages();
buildDsp();
if (!run('npx vite build --logLevel warn')) process.exit(1);
run(`npx vite preview --port ${Number(process.env.PORT || 4173)}`);
