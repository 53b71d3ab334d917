import type { DiagnosticsOp, OpArguments, OpResult } from './ops';

/** What passes between a runner of diagnostics and its threads. */
export interface DiagnosticsProtocol {
  request: {
    op: DiagnosticsOp;
    args: OpArguments<DiagnosticsOp>;
    /** The compiled DSP module, with a thread's first request only. */
    module: WebAssembly.Module | null;
  };
  result: OpResult<DiagnosticsOp>;
}
