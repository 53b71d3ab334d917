/** The maths of filters and drawn curves: what graphs show, and what the kernels in `dsp/` do likewise. */

export * from './complex';
export * from './curves';
export * from './eq-bands';
export * from './graphic-eq';
export * from './prototypes';
export * from './response';
export * from './scientific';
export * from './sections';
