import { defineEffect } from '../definition';

export const dcOffset = defineEffect({
  id: 'dcOffset',
  name: 'Repair DC Offset',
  group: 'Amplitude and Compression',
  kind: null,
  params: [],
  run: async (job) => (await import('../processes/normalize')).removeOffset(job),
});
