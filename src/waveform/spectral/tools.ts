const spectralTools = ['marquee', 'lasso', 'brush', 'heal'] as const;
export type SpectralTool = (typeof spectralTools)[number];

/** Whether a tool selects or edits frequencies. */
export function isSpectralTool(tool: string): tool is SpectralTool {
  return (spectralTools as readonly string[]).includes(tool);
}
