/** The layout of the phase meter, whose scale goes from -1 to +1. In CSS pixels. */
export interface PhaseMeterLayout {
  /** Whether +1 is at the top. Otherwise it is on the right. */
  readonly vertical: boolean;
  /** The size of the bar across its scale. */
  readonly thickness: number;
  readonly labels: readonly { readonly value: number; readonly text: string }[];
  positionOf(value: number): number;
}

const labelSteps = [0.05, 0.1, 0.25, 0.5, 1];

export function layOutPhaseMeter(width: number, height: number, vertical: boolean): PhaseMeterLayout {
  const margin = vertical ? 8 : 18;
  const length = (vertical ? height : width) - 2 * margin;
  const available = (vertical ? width : height) - (vertical ? 36 : 16) - 4;
  const minLabelDistance = vertical ? 18 : 34;
  const step = labelSteps.find((each) => (each / 2) * length >= minLabelDistance) ?? 1;
  const decimals = step === 1 ? 0 : step === 0.05 || step === 0.25 ? 2 : 1;
  const count = Math.round(1 / step);
  return {
    vertical,
    thickness: Math.max(6, Math.min(vertical ? 40 : 96, available)),
    labels: Array.from({ length: 2 * count + 1 }, (_, i) => {
      const value = (i - count) / count;
      return { value, text: `${value > 0 ? '+' : ''}${value.toFixed(decimals)}` };
    }),
    positionOf: (value) => margin + ((vertical ? 1 - value : value + 1) / 2) * length,
  };
}
