/** The path of a moving source, in metres, degrees and seconds. */
export type DopplerPath = {
  /** 0 for a straight line, 1 for a circle. */
  readonly path: number;
  readonly velocity: number;
  readonly startDistance: number;
  readonly comingFrom: number;
  readonly passFront: number;
  readonly passRight: number;
  readonly radius: number;
  readonly startAngle: number;
  readonly centerFront: number;
  readonly centerRight: number;
};

const speedOfSound = 343;
const radians = Math.PI / 180;

/** The position of the source at a time: `x` to the right of the listener, `y` in front. */
export function dopplerPosition(values: DopplerPath, seconds: number): { x: number; y: number } {
  const { path, velocity, radius } = values;
  if (path === 1) {
    const angle = values.startAngle * radians + (velocity / radius) * seconds;
    return {
      x: values.centerRight + radius * Math.sin(angle),
      y: values.centerFront + radius * Math.cos(angle),
    };
  }
  const distance = values.startDistance - velocity * seconds;
  const angle = values.comingFrom * radians;
  return {
    x: values.passRight + distance * Math.sin(angle),
    y: values.passFront + distance * Math.cos(angle),
  };
}

/** The Doppler shift as a frequency ratio, above 1 while the source approaches. */
export function dopplerPitchRatio(values: DopplerPath, seconds: number, step = 0.01): number {
  const distanceAt = (time: number) => {
    const { x, y } = dopplerPosition(values, time);
    return Math.hypot(x, y);
  };
  const receding = (distanceAt(seconds + step) - distanceAt(seconds - step)) / (2 * step);
  return speedOfSound / (speedOfSound + receding);
}
