import { describe, expect, it } from 'vitest';
import { chorus } from '../../src/effects/catalogue/chorus';
import { chorusFlanger } from '../../src/effects/catalogue/chorus-flanger';
import { flanger } from '../../src/effects/catalogue/flanger';
import { phaser } from '../../src/effects/catalogue/phaser';
import { applyEffect, clickAt, levelAt, responseAt, rmsOf, sine } from './test-effect';

const rate = 48000;
const click = clickAt(0, 20000);

/** The frequency at which an all-pass stage tuned to 3 kHz shifts the phase by twice this angle. */
const frequencyOfShift = (degrees: number) => {
  const edge = Math.tan((Math.PI * 3000) / rate);
  return (Math.atan(edge * Math.tan((degrees * Math.PI) / 180)) * rate) / Math.PI;
};

describe('notches and peaks without modulation', () => {
  it.each([
    {
      name: 'Flanger',
      definition: flanger,
      values: { initialDelay: 1, finalDelay: 1, feedback: 0 },
      notches: [500, 1500, 9500],
      peaks: { 1000: 0, 2000: 0 },
    },
    {
      name: 'Flanger with feedback',
      definition: flanger,
      values: { initialDelay: 1, finalDelay: 1, feedback: 90 },
      notches: [500, 1500, 9500],
      peaks: { 1000: 10, 2000: 10 },
    },
    {
      name: 'inverted Flanger',
      definition: flanger,
      values: { initialDelay: 1, finalDelay: 1, feedback: 0, inverted: true },
      notches: [1000, 2000, 9000],
      peaks: { 500: 0, 1500: 0 },
    },
    {
      name: 'Phaser with four stages',
      definition: phaser,
      values: { stages: 4, depth: 0, feedback: 0 },
      notches: [frequencyOfShift(22.5), frequencyOfShift(67.5)],
      peaks: { 20: 0, [frequencyOfShift(45)]: 0 },
    },
    {
      name: 'Phaser with feedback',
      definition: phaser,
      values: { stages: 8, depth: 0, feedback: 85 },
      notches: [11.25, 33.75, 56.25, 78.75].map(frequencyOfShift),
      peaks: { [frequencyOfShift(45)]: 8.2 },
    },
  ])('$name', ({ definition, values, notches, peaks }) => {
    const [impulseResponse] = applyEffect(definition, { rate: 0.01, ...values }, [click, click]);
    for (const notch of notches) expect(responseAt(impulseResponse, notch), `${notch} Hz`).toBeLessThan(-60);
    for (const [frequency, level] of Object.entries(peaks)) {
      expect(responseAt(impulseResponse, Number(frequency)), `${frequency} Hz`).toBeCloseTo(level, 1);
    }
  });
});

it('Flanger sweeps between its delays, with a phase offset between the channels', () => {
  const values = {
    initialDelay: 0,
    finalDelay: 10,
    feedback: 0,
    mix: 100,
    rate: 1,
    phasing: 180,
    sinusoidal: false,
  };
  const clicks = new Float32Array(rate);
  const starts = [0, 12000, 24000, 36000];
  for (const start of starts) clicks[start + 2] = 1;
  const delaysOf = (channel: Float32Array) =>
    starts.map((start) => {
      const part = channel.subarray(start, start + 1000);
      return Math.round((part.indexOf(Math.max(...part)) - 2) / 48);
    });
  const [left, right] = applyEffect(flanger, values, [clicks, clicks]);
  expect(delaysOf(left)).toEqual([0, 5, 10, 5]);
  expect(delaysOf(right)).toEqual([10, 5, 0, 5]);
});

it('Chorus spreads its voices in time and across the panorama', () => {
  const findVoices = (voices: number, width: number) => {
    const values = { voices, width, spread: 50, depth: 0, dry: 0, wet: 100 };
    const impulseResponses = applyEffect(chorus, values, [click, click]);
    return impulseResponses.map((channel) => {
      const positions = [...channel.keys()].filter((i) => {
        const size = Math.abs(channel[i]);
        return size > 0.1 && size >= Math.abs(channel[i - 1]) && size > Math.abs(channel[i + 1]);
      });
      return { places: positions, energy: rmsOf(channel) };
    });
  };
  for (const voices of [2, 5, 8]) {
    const [left, right] = findVoices(voices, 0);
    expect(left.places).toHaveLength(voices);
    expect(right.places).toEqual(left.places);
  }
  const [left, right] = findVoices(2, 100);
  expect(left.places).toHaveLength(1);
  expect(right.places).toHaveLength(1);
  expect(right.places[0] - left.places[0]).toBeGreaterThan(480);
});

it('Chorus preserves highs at its highest quality', () => {
  const tone = sine(12000, -6, rate);
  const [simple, best] = [false, true].map((quality) =>
    rmsOf(applyEffect(chorus, { quality, dry: 0, wet: 100 }, [tone, tone])[0]),
  );
  expect(simple).toBeLessThan(0.95 * best);
});

it('Chorus delays voices at the far ear for binaural cues', () => {
  const values = { voices: 2, width: 60, spread: 0, depth: 0, dry: 0, wet: 100, delayRate: 0.02 };
  const [plain, binaural] = [false, true].map((cues) => {
    const [left] = applyEffect(chorus, { ...values, binaural: cues }, [click, click]);
    return left.findLastIndex((sample) => Math.abs(sample) > 0.05);
  });
  expect(binaural - plain).toBeGreaterThan(12);
});

it('Chorus/Flanger emphasizes transients', () => {
  const beats = new Float32Array(rate);
  for (let start = 0; start < rate; start += 12000) {
    for (let i = 0; i < 9000; i++) beats[start + i] = Math.exp(-i / 2500) * Math.sin(i * 0.1) * 0.3;
  }
  const shape = (transience: number) => {
    const [left] = applyEffect(chorusFlanger, { transience, mix: 100, intensity: 0 }, [beats, beats]);
    const last = left.subarray(36000);
    return rmsOf(last.subarray(300, 2000)) / rmsOf(last.subarray(6000, 9000));
  };
  expect(shape(100)).toBeGreaterThan(1.5 * shape(0));
});

it('Phaser preserves a transient after a pause', () => {
  const values = { depth: 0, feedback: 85 };
  const pause = rate / 5;
  const beats = Float32Array.of(...click, ...new Float32Array(pause), ...click);
  const [left] = applyEffect(phaser, values, [beats, beats]);
  const second = left.subarray(click.length + pause);
  expect(Math.max(...second.map((sample, i) => Math.abs(sample - left[i])))).toBeLessThan(1e-6);
});

it.each([chorus, flanger, phaser, chorusFlanger])('$name adds no noise to a modulated tone', (definition) => {
  const tone = sine(997, -6, 2 * rate);
  const [left] = applyEffect(definition, {}, [tone, tone]);
  for (const frequency of [3000, 5000, 9000, 15000]) {
    expect(levelAt(left.subarray(rate), frequency)).toBeLessThan(-120);
  }
});
