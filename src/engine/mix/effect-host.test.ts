import { beforeEach, describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import type { DspExports } from '../dsp-exports';
import type { ChainEntry } from './chain';
import { EffectChain } from './effect-chain';
import { EffectHost } from './effect-host';

const amplify = 1;
const convolutionReverb = 83;
const tubeCompressor = 34;

/** Doubles the left side and triples the right one. */
function entry(fields: Partial<ChainEntry> = {}): ChainEntry {
  const decibels = [2, 3].map((gain) => 20 * Math.log10(gain));
  return { key: 'a', kind: amplify, params: [...decibels, 0], enabled: true, ...fields };
}

let calls: string[];
let host: EffectHost;

beforeEach(() => {
  calls = [];
  const dsp = new Proxy({} as DspExports, {
    get(_, name: keyof DspExports) {
      const member = exports[name];
      if (typeof member !== 'function') return member;
      return (...args: number[]) => {
        if (name !== 'fx_process') calls.push(name);
        return (member as (...args: number[]) => number)(...args);
      };
    },
  });
  const exports = makeDsp().x;
  host = new EffectHost(dsp, 48000);
  calls = [];
});

function makeChain(fx: ChainEntry[], channels = 2): EffectChain {
  const chain = new EffectChain(host, channels);
  chain.set({ fx });
  return chain;
}

/** Processes a signal of 1 on the left and 10 on the right. */
function process(entries: ChainEntry[]): number[] {
  const signal = [1, 10].map((level) => new Float64Array(128).fill(level));
  makeChain(entries).process(signal, 100);
  return signal.map((samples) => Math.round(samples[99] * 1000) / 1000);
}

describe('EffectHost', () => {
  test('only sends changed parameters and tables to a running effect', () => {
    const data = [{ slot: 0, id: 'first', values: new Float32Array(4) }];
    const callsToSet = (next: ChainEntry) => {
      calls = [];
      chain.set({ fx: [next] });
      return calls.filter((name) => name !== 'fx_latency');
    };
    const chain = makeChain([entry({ data })]);
    expect(calls.slice(0, 7)).toEqual([
      'fx_new',
      'mem_alloc',
      'fx_data',
      'mem_free',
      'fx_set',
      'fx_set',
      'fx_set',
    ]);
    expect(callsToSet(entry({ data, params: [0, entry().params[1], 0] }))).toEqual(['fx_set']);
    expect(callsToSet(entry({ data: [{ ...data[0], id: 'second' }] }))).toEqual([
      'mem_alloc',
      'fx_data',
      'mem_free',
      'fx_set',
    ]);
  });

  test('pre-faults memory for a long table that follows its effect', () => {
    const reverb = entry({ kind: convolutionReverb });
    const chain = makeChain([reverb]);
    host.preFaultMemory();
    const ready = host.dsp.memory.buffer.byteLength;
    chain.set({ fx: [{ ...reverb, data: [{ slot: 0, id: 'impulse', values: new Float32Array(8e5) }] }] });
    expect(host.dsp.memory.buffer.byteLength).toBe(ready);
  });

  test('frees effects that were removed or have another kind', () => {
    const chain = makeChain([entry(), entry({ key: 'b' })]);
    calls = [];
    chain.set({ fx: [entry()] });
    expect(calls).toContain('fx_free');
    calls = [];
    chain.set({ fx: [entry({ kind: 37 })] });
    expect(calls.filter((name) => name === 'fx_new' || name === 'fx_free')).toEqual(['fx_new', 'fx_free']);
  });

  test('only reports the live values of the piece of a clip that is playing', () => {
    const compressor = entry({ kind: tubeCompressor, readout: true });
    const pieces = [compressor, compressor].map((effect) => makeChain([effect]));
    host.readouts();
    for (const piece of pieces) {
      // Effects fade in one after another, so the first blocks take another code path.
      for (let time = 0; time < 3; time++) {
        piece.process(host.signalBuffers.track(2), 128);
        expect(host.readouts()).toHaveLength(1);
      }
    }
    expect(host.readouts()).toEqual([]);
  });

  test.each<[string, Partial<ChainEntry>, number[]]>([
    ['an effect', {}, [2, 30]],
    ['an effect that is mixed with its input', { mix: 0.5 }, [1.5, 20]],
    ['a bypassed effect', { enabled: false }, [1, 10]],
    ['a bypassed effect that keeps processing', { enabled: false, shadow: true }, [1, 10]],
    [
      'an effect with the right side as both inputs, whose left output replaces the right side',
      { route: { in: [1, 1], out: [-1, 0] } },
      [1, 20],
    ],
    [
      'a routed effect that is mixed with its input',
      { mix: 0.5, route: { in: [-1, 0], out: [1, 0] } },
      [2, 5],
    ],
    ['no effect for six channels on two', { channels: 6 }, [1, 10]],
    ['no unknown effect', { kind: 9999 }, [1, 10]],
  ])('runs %s', (_, fields, expected) => {
    expect(process([entry(fields)])).toEqual(expected);
  });

  test('runs effects in order, also on six channels', () => {
    expect(process([entry(), entry({ key: 'b', mix: 0.5 })])).toEqual([3, 60]);
    const six = Array.from({ length: 6 }, (_, c) => new Float64Array(128).fill(c + 1));
    makeChain([entry({ key: 'six', channels: 6, params: [20, 20, 1] }), entry()], 6).process(six, 128);
    expect(six.map((samples) => Math.round(samples[127]))).toEqual([10, 20, 3, 4, 5, 6]);
  });
});
