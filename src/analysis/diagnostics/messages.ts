import type { DiagnosticsOp, OpArguments, OpResult } from './ops';

/** The messages between a diagnostics runner and its threads. */
export interface DiagnosticsProtocol {
  request: {
    op: DiagnosticsOp;
    /** The arguments of each call. Short calls are batched. */
    calls: readonly OpArguments<DiagnosticsOp>[];
    /** The compiled DSP module, with a thread's first request only. */
    module: WebAssembly.Module | null;
  };
  /** The result of each call. */
  result: OpResult<DiagnosticsOp>[];
  /** The samples of a long call, returned for reuse. */
  part: Float32Array<ArrayBuffer>;
}
