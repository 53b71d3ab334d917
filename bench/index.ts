import type { BenchEntry } from './run';

const filter = process.argv[2]?.toLowerCase() ?? '';
const modules = import.meta.glob<Record<string, BenchEntry | BenchEntry[]>>('./*.bench.ts');

for (const load of Object.values(modules)) {
  for (const entry of Object.values(await load()).flat()) {
    if (!entry.name.toLowerCase().includes(filter)) continue;
    console.log(`${entry.name}\n  ${await entry.run()}\n  goal: ${entry.goal}`);
  }
}
