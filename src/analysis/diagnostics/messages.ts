import type { DiagnosticsOp, OpArguments, OpResult } from './ops';

/** What passes between a runner of diagnostics and its threads. */
export interface DiagnosticsProtocol {
  request: {
    op: DiagnosticsOp;
    /** The arguments of each call: short ones come many at a time. */
    calls: readonly OpArguments<DiagnosticsOp>[];
    /** The compiled DSP module, with a thread's first request only. */
    module: WebAssembly.Module | null;
  };
  /** One for each call. */
  result: OpResult<DiagnosticsOp>[];
  /** The samples of a long call, whose memory serves again. */
  part: Float32Array<ArrayBuffer>;
}
