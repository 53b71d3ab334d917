/** The design and responses of filters, and the interpolation of drawn curves. The kernels in `dsp/` do the same. */

export * from './complex';
export * from './curves';
export * from './eq-bands';
export * from './graphic-eq';
export * from './prototypes';
export * from './response';
export * from './scientific';
export * from './sections';
