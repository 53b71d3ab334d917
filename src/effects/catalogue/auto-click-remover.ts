import { detectContext } from '../declick/detect-clicks';
import { defineEffect } from '../definition';
import { numberParam } from '../params';

export const autoClickRemover = defineEffect({
  id: 'autoClickRemover',
  name: 'Automatic Click Remover',
  group: 'Noise Reduction / Restoration',
  kind: 136,
  params: [
    numberParam('threshold', 'Threshold', 1, 100, 30, '', { step: 1 }),
    numberParam('complexity', 'Complexity', 1, 100, 30, '', { step: 1 }),
  ],
  presets: [
    { name: 'Light Crackle', values: { threshold: 45, complexity: 20 } },
    { name: 'Vinyl Clicks', values: { threshold: 30, complexity: 35 } },
    { name: 'Heavy Pops', values: { threshold: 20, complexity: 80 } },
    { name: 'Digital Glitches', values: { threshold: 25, complexity: 15 } },
  ],
  latency: () => 336,
  contextFrames: () => detectContext,
});
