import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { DspModule } from '../src/engine/dsp';

const path = fileURLToPath(new URL('../build/dsp.wasm', import.meta.url));

/** The DSP module compiled from the file that `npm run dsp` writes, for node. */
export const builtModule = new WebAssembly.Module(readFileSync(path));

/** A new instance with memory of its own. */
export function makeDsp(): DspModule {
  return new DspModule(new WebAssembly.Instance(builtModule, {}));
}
