import { serveJobs } from './serve-jobs';
import { transfer } from './thread-protocol';

/** A worker that fails on request, in all ways that the page has to handle. */
export interface TestProtocol {
  request: {
    act: 'scale' | 'wait' | 'fail' | 'crash' | 'vanish' | 'count';
    samples?: Float32Array<ArrayBuffer>;
  };
  result: Float32Array<ArrayBuffer> | number;
  part: string;
  answer: number;
}

let aborted = 0;

serveJobs<TestProtocol>(async ({ act, samples = new Float32Array() }, job) => {
  switch (act) {
    case 'scale': {
      job.tell('half way');
      const factor = await job.ask('factor');
      const scaled = samples.map((sample) => sample * factor);
      return transfer(scaled, [scaled]);
    }
    case 'wait':
      job.signal.addEventListener('abort', () => aborted++);
      return job.ask('anything');
    case 'fail':
      throw new RangeError('Out of DSP memory');
    case 'crash':
      setTimeout(() => {
        throw new Error('Broken');
      });
      return job.ask('anything');
    case 'vanish':
      // Answered once the worker has its own lock.
      await navigator.locks.query();
      close();
      return job.ask('anything');
    case 'count':
      return aborted;
  }
});
