import { defineEffect } from '../definition';
import { choiceParam, frequencyParam, percentParam, timeParam } from '../params';
import { feedbackTailFrames } from '../tails';

export const analogDelay = defineEffect({
  id: 'analogDelay',
  name: 'Analog Delay',
  group: 'Delay and Echo',
  about:
    'A delay with the character of tape and bucket-brigade units: as repeats feed back they lose highs and, with Trash, pick up grit. Spread pulls the channels apart in time.',
  kind: 62,
  params: [
    choiceParam('mode', 'Mode', ['Tape', 'Tape and Tube', 'Analog']),
    percentParam('dry', 'Dry Out', 80, { max: 200 }),
    percentParam('wet', 'Wet Out', 50, { max: 200 }),
    timeParam('delay', 'Delay', 10, 8000, 350),
    percentParam('feedback', 'Feedback', 45, { max: 200 }),
    percentParam('trash', 'Trash', 0),
    percentParam('spread', 'Spread', 100, { max: 200 }),
    frequencyParam('lowCut', 'Low Cut', 10, 2000, 80),
    frequencyParam('highCut', 'High Cut', 500, 20000, 6000),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Default', values: {} },
    { name: 'Warm Tape Slap', values: {
      dry: 100, wet: 45, delay: 110, feedback: 15, trash: 10, spread: 60, lowCut: 120, highCut: 5000,
    } },
    { name: 'Runaway Dub Spiral', values: {
      mode: 2, dry: 90, wet: 70, delay: 420, feedback: 108, trash: 35, spread: 140, lowCut: 200, highCut: 3000,
    } },
    { name: 'Lo-Fi Bucket Brigade', values: {
      mode: 2, dry: 85, wet: 60, delay: 280, feedback: 55, trash: 45, spread: 80, lowCut: 150, highCut: 2500,
    } },
    { name: 'Tube Echo Wash', values: {
      mode: 1, dry: 85, wet: 55, delay: 520, feedback: 70, trash: 25, spread: 180, lowCut: 90, highCut: 7000,
    } },
    { name: 'Tight Doubling', values: {
      dry: 100, wet: 60, delay: 28, feedback: 0, spread: 150, lowCut: 60, highCut: 12000,
    } },
  ],
  tail: ({ delay, spread, feedback }, rate) => {
    // The delay of the later channel at the lowest tape speed.
    const maxDelay = delay * (1 + (0.08 * spread) / 100) * 1.003;
    return feedbackTailFrames((maxDelay * rate) / 1000, feedback / 100, rate);
  },
});
