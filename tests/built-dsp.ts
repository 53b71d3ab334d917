import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { DspModule } from '../src/engine/dsp';

const path = process.env.DSP_MODULE ?? fileURLToPath(new URL('../build/dsp.wasm', import.meta.url));

/** The compiled DSP module for node, from the output of `npm run dsp`, or from the path in `DSP_MODULE`. */
export const builtModule = new WebAssembly.Module(readFileSync(path));

/** Creates an instance with its own memory. */
export function makeDsp(): DspModule {
  return new DspModule(new WebAssembly.Instance(builtModule, {}));
}
