const spectralTools = ['marquee', 'lasso', 'brush', 'heal'] as const;
export type SpectralTool = (typeof spectralTools)[number];

/** Whether an editing tool works on frequencies. */
export function isSpectralTool(tool: string): tool is SpectralTool {
  return (spectralTools as readonly string[]).includes(tool);
}
