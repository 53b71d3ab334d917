import { DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DiagnosticsProtocol } from './messages';
import { runOp } from './ops';

let dsp: DspModule | undefined;

serveJobs<DiagnosticsProtocol>(({ op, args, module }) => {
  if (module) dsp = new DspModule(new WebAssembly.Instance(module, {}));
  const result = runOp(dsp!, op, args);
  return typeof result === 'number' ? result : transfer(result, [result]);
});
