// The exports of the module and nothing else; each kernel has a file of its own.

export { special_doppler } from './doppler/doppler';
export {
  fx_data,
  fx_free,
  fx_latency,
  fx_link,
  fx_new,
  fx_pass,
  fx_process,
  fx_readout,
  fx_reset,
  fx_set,
} from './effects/host';
export {
  unflac_frames,
  unflac_free,
  unflac_input,
  unflac_new,
  unflac_output,
  unflac_position,
  unflac_read,
  unflac_start,
} from './flac/decoder';
export {
  flac_block_size,
  flac_count,
  flac_encode,
  flac_free,
  flac_input,
  flac_new,
  flac_output,
  flac_start_part,
  flac_streaminfo,
} from './flac/encoder';
export { spec_heal } from './heal';
export { mem_alloc, mem_free } from './kit/memory';
export { lim_free, lim_latency, lim_new, lim_process } from './limiter/limiter';
export { lufs_free, lufs_join, lufs_lead, lufs_new, lufs_push, lufs_result } from './loudness/meter';
export { spec_mask_blend } from './mask';
export { rs_noise_profile } from './noise-profile';
export { peaks_scan } from './peaks';
export { pitch_track } from './pitch';
export {
  resample_block_q,
  rs_flush,
  rs_free,
  rs_new_q,
  rs_process,
  rs_tune,
} from './resample';
export { rs_click_detect, rs_declick, rs_fill_gap, rs_repair_click } from './restoration/clicks';
export { rs_declip } from './restoration/declip';
export { rs_heal_gap } from './restoration/gap-healer';
export { rs_sound_learn, rs_sound_remove } from './restoration/sound-removal';
export { sig_add, sig_peak, sig_round, sig_widen } from './signal';
export { spec_average, spec_columns, spec_frame, spec_free, spec_new } from './spectrum';
export { special_peaks, stats_bits, stats_block, stats_rms } from './statistics';
export {
  tp_available,
  tp_curve,
  tp_finish,
  tp_free,
  tp_new,
  tp_pull,
  tp_push,
} from './time-pitch/time-pitch';
