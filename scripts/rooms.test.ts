import { readdirSync, readFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { expect, test } from 'vitest';
import { root } from './steps.js';

/** The rooms of `src/`, from the list in CONTRIBUTING.md: each may import from those above it. */
const rooms = [...readFileSync(`${root}CONTRIBUTING.md`, 'utf8').matchAll(/^ {4}src\/([\w-]+)\/ {2}/gm)].map(
  ([, room]) => room,
);

/** Matches imports that exist at run time. Type imports are removed by the compiler. */
const imports =
  /^(?:import|export) (?!type )(?!\{(?:\s*type \w+,?)+\s*\})[^;']*?from '(\.[^']+)'|import\('(\.[^']+)'\)/gm;

test('rooms import only from rooms above them', () => {
  const files = readdirSync(`${root}src`, { recursive: true, encoding: 'utf8' });
  const wrong = files.flatMap((file) => {
    if (!file.endsWith('.ts') || /test[.-]/.test(posix.basename(file))) return [];
    const level = rooms.indexOf(file.split('/')[0]);
    const text = readFileSync(join(root, 'src', file), 'utf8');
    const paths = [...text.matchAll(imports)].map(([, fixed, onDemand]) => fixed ?? onDemand);
    const below = paths.filter((path) => {
      const [room] = posix.join(posix.dirname(file), path).split('/');
      return level >= 0 && rooms.indexOf(room) > level;
    });
    return below.map((path) => `${file} imports ${path}`);
  });
  expect(rooms.length).toBeGreaterThan(10);
  expect(wrong).toEqual([]);
});
