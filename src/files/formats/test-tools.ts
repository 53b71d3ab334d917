import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findTool } from '../../../scripts/tools.js';

/** Whether this machine has all the programs; tests that need them are skipped without. */
export function hasTools(...names: string[]): boolean {
  return names.every((name) => findTool(name));
}

/**
 * Lets an independent program read or make a file. In its arguments, IN stands for a file that holds `input`
 * and OUT for the file it makes, which is returned; without OUT, what it prints is.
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
    const given = args.map((arg) => files[arg as keyof typeof files] ?? arg);
    const printed = execFileSync(name, given, { stdio: ['ignore', 'pipe', 'pipe'] });
    return new Uint8Array(args.includes('OUT') ? readFileSync(files.OUT) : printed);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
