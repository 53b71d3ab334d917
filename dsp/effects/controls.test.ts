import { expect, it } from 'vitest';
import { analogDelay } from '../../src/effects/catalogue/analog-delay';
import { chorus } from '../../src/effects/catalogue/chorus';
import { chorusFlanger } from '../../src/effects/catalogue/chorus-flanger';
import { delay } from '../../src/effects/catalogue/delay';
import { echo } from '../../src/effects/catalogue/echo';
import { flanger } from '../../src/effects/catalogue/flanger';
import { hardLimiter } from '../../src/effects/catalogue/hard-limiter';
import { loudnessMaximizer } from '../../src/effects/catalogue/loudness-maximizer';
import { mastering } from '../../src/effects/catalogue/mastering';
import { phaser } from '../../src/effects/catalogue/phaser';
import { singleBandCompressor } from '../../src/effects/catalogue/single-band-compressor';
import { effectParamVector } from '../../src/effects/chain-entry';
import type { EffectDefinition } from '../../src/effects/definition';
import type { EffectValues } from '../../src/effects/params';
import { dsp, makeEffect, process, sine } from './test-effect';

const rate = 48000;
const tone = sine(440, -6, 3 * rate);

const analyzer = dsp.analyzer(1024, 3);

/** The highest level of a signal above 2.5 kHz, in dB. */
function highsOf(samples: Float32Array): number {
  let most = 0;
  for (let start = 0; start + analyzer.size <= samples.length; start += 256) {
    const levels = analyzer.frame(samples.subarray(start)).subarray(Math.ceil((2500 * analyzer.size) / rate));
    most = Math.max(
      most,
      levels.reduce((power, level) => power + 10 ** (level / 10), 0),
    );
  }
  return 10 * Math.log10(most);
}

/** The highest level above a steady low tone while a control jumps from one value to another. */
function maxClickLevel(
  definition: EffectDefinition,
  id: string,
  from: number,
  to: number,
  values?: EffectValues,
): number {
  const index = definition.params.findIndex((param) => param.id === id);
  const effect = makeEffect(definition.kind!, effectParamVector(definition, { ...values, [id]: from }));
  const before = process(effect, [tone, tone]);
  dsp.x.fx_set(effect, index, to);
  const after = process(effect, [tone.subarray(0, rate / 2), tone.subarray(0, rate / 2)]);
  dsp.x.fx_free(effect);
  const output = before.map((channel, c) =>
    Float32Array.of(...channel.subarray(-analyzer.size), ...after[c]),
  );
  return Math.max(...output.map(highsOf));
}

it.each<{ definition: EffectDefinition; only?: readonly string[]; values?: EffectValues }>([
  { definition: delay },
  { definition: echo, only: ['leftDelay', 'leftLevel', 'dry', 'lock', 'bounce'] },
  { definition: analogDelay, only: ['delay', 'spread'] },
  { definition: chorus },
  { definition: flanger, only: ['initialDelay', 'finalDelay', 'phasing', 'feedback', 'mix', 'gain'] },
  { definition: phaser },
  { definition: chorusFlanger },
  { definition: chorusFlanger, only: ['speed'], values: { width: 100 } },
  { definition: hardLimiter, only: ['ceiling', 'lookahead'] },
  { definition: loudnessMaximizer },
  { definition: singleBandCompressor, only: ['threshold', 'ratio'] },
  { definition: mastering, only: ['reverb'] },
])('$definition.name avoids clicks when a control jumps from end to end', ({ definition, only, values }) => {
  for (const param of definition.params) {
    if (param.type !== 'number' && param.type !== 'bool') continue;
    if (only && !only.includes(param.id)) continue;
    const [low, high] = param.type === 'number' ? [param.min, param.max] : [0, 1];
    expect(maxClickLevel(definition, param.id, low, high, values), `${param.id} up`).toBeLessThan(-66);
    expect(maxClickLevel(definition, param.id, high, low, values), `${param.id} down`).toBeLessThan(-66);
  }
});
