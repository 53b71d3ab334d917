import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { DspModule } from '../src/engine/dsp';

const path = process.env.DSP_MODULE ?? fileURLToPath(new URL('../build/dsp.wasm', import.meta.url));

/** The DSP module for node, from the file that `npm run dsp` writes, or from the one that `DSP_MODULE` names. */
export const builtModule = new WebAssembly.Module(readFileSync(path));

/** A new instance with memory of its own. */
export function makeDsp(): DspModule {
  return new DspModule(new WebAssembly.Instance(builtModule, {}));
}
