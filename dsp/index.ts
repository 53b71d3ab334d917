// The exports of the module and nothing else; each kernel has a file of its own.

export * from './effects/host';
export { mem_alloc, mem_free } from './kit/memory';
