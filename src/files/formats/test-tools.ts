import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../../../scripts/tools.js';

/** Whether all the programs are installed. Tests that need them are skipped otherwise. */
export function hasTools(...names: string[]): boolean {
  return names.every((name) => findTool(name));
}

/**
 * Runs an independent program that reads or writes a file. In its arguments, IN stands for a file that contains
 * `input`, and OUT for the file that it writes. Returns the content of that file or, without OUT, the standard output.
 */
export function runTool(
  name: string,
  args: readonly string[],
  input = new Uint8Array(),
): Uint8Array<ArrayBuffer> {
  const folder = mkdtempSync(join(tmpdir(), 'quavelle-'));
  const files = { IN: join(folder, 'in'), OUT: join(folder, 'out') };
  try {
    writeFileSync(files.IN, input);
    const filledArgs = args.map((arg) => files[arg as keyof typeof files] ?? arg);
    const stdout = execFileSync(name, filledArgs, { stdio: ['ignore', 'pipe', 'pipe'] });
    return new Uint8Array(args.includes('OUT') ? readFileSync(files.OUT) : stdout);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
