import { DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { DiagnosticsProtocol } from './messages';
import { runOp } from './ops';

/** The minimum length of arrays that are returned for reuse. */
const minReusedLength = 65536;

let dsp: DspModule | undefined;

serveJobs<DiagnosticsProtocol>(({ op, calls, module }, page) => {
  if (module) dsp = new DspModule(new WebAssembly.Instance(module, {}));
  const results = calls.map((args) => {
    const result = runOp(dsp!, op, args);
    if (args.samples.length >= minReusedLength) page.tell(transfer(args.samples, [args.samples]));
    return result;
  });
  return transfer(
    results,
    results.filter((result) => typeof result !== 'number'),
  );
});
