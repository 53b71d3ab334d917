/**
 * The exports of the DSP module. Pointers are byte offsets into `memory`, and are returned as signed numbers: `>>> 0`
 * makes them unsigned. Any call may grow the memory, which detaches earlier views. Blocks of several channels are
 * planar.
 */
export interface DspExports {
  readonly memory: WebAssembly.Memory;
  /** 0 when memory is exhausted. */
  mem_alloc(bytes: number): number;
  mem_free(ptr: number, bytes: number): void;

  /** 0 for a kind that does not exist. */
  fx_new(kind: number, rate: number, channels: number): number;
  fx_data(effect: number, slot: number, values: number, count: number): void;
  fx_set(effect: number, index: number, value: number): void;
  fx_reset(effect: number): void;
  fx_latency(effect: number): number;
  fx_process(effect: number, samples: number, frames: number): void;
  /**
   * Links an effect to the next one of its chain, or to none with 0. `fx_pass` runs a 64-bit signal, whose length is a
   * multiple of 4, through all linked effects.
   */
  fx_link(effect: number, next: number): void;
  fx_pass(first: number, signal: number, samples: number, frames: number): void;
  fx_readout(effect: number, out: number, max: number): number;
  fx_free(effect: number): void;

  /**
   * For 64-bit channels whose length is a multiple of 4: conversion to and from 32 bits, and sum and peak with a ramped
   * gain.
   */
  sig_round(signal: number, samples: number, frames: number): void;
  sig_widen(signal: number, samples: number, frames: number): void;
  sig_add(to: number, from: number, frames: number, gain: number, step: number): void;
  sig_peak(signal: number, frames: number, gain: number, step: number): number;

  /** Writes the lowest and the highest sample of each column as a pair. */
  peaks_scan(
    samples: number,
    frame: number,
    frames: number,
    start: number,
    framesPerColumn: number,
    first: number,
    columns: number,
    output: number,
  ): void;

  spec_new(size: number, window: number): number;
  spec_frame(analyzer: number, samples: number, count: number, out: number): void;
  spec_columns(
    analyzer: number,
    samples: number,
    length: number,
    hop: number,
    count: number,
    floor: number,
    out: number,
  ): void;
  spec_average(
    analyzer: number,
    samples: number,
    length: number,
    hop: number,
    frames: number,
    out: number,
  ): void;
  spec_free(analyzer: number): void;
  spec_mask_blend: MaskedEdit;
  spec_heal: MaskedEdit;

  /** Quality runs from 0 to 100. */
  resample_block_q(
    samples: number,
    length: number,
    from: number,
    to: number,
    out: number,
    newLength: number,
    quality: number,
    filter: number,
  ): void;
  rs_new_q(from: number, to: number, quality: number, filter: number): number;
  rs_process(resampler: number, samples: number, count: number, out: number, capacity: number): number;
  rs_flush(resampler: number, out: number, capacity: number): number;
  rs_tune(resampler: number, from: number): void;
  rs_free(resampler: number): void;

  stats_block(samples: number, length: number, out: number): void;
  stats_bits(samples: number, length: number): number;
  stats_rms(samples: number, length: number, window: number, out: number): void;
  lufs_new(rate: number, channels: number): number;
  /** Primes the filters with the audio before the part that is measured. */
  lufs_lead(meter: number, samples: number, frames: number): void;
  /** Writes the energies of the completed 10 ms hops to `hops`, if given. Returns their number. */
  lufs_push(meter: number, samples: number, frames: number, hops?: number): number;
  /** Adds hops that other meters have measured. */
  lufs_join(meter: number, hops: number, count: number): void;
  /** `next`: the audio after the measured part, which the last true peaks depend on. Default: silence. */
  lufs_result(meter: number, out: number, next?: number, frames?: number): void;
  lufs_free(meter: number): void;
  lim_new(
    rate: number,
    channels: number,
    ceiling: number,
    lookahead: number,
    release: number,
    gain: number,
  ): number;
  /** At most `round(rate * lookahead / 1000) + 9` frames, which callers rely on. */
  lim_latency(limiter: number): number;
  lim_process(limiter: number, samples: number, frames: number): void;
  lim_free(limiter: number): void;
  pitch_track(
    samples: number,
    length: number,
    rate: number,
    window: number,
    hop: number,
    frames: number,
    lowest: number,
    highest: number,
    threshold: number,
    out: number,
  ): void;
  special_peaks(samples: number, length: number, window: number, out: number): void;
  special_doppler(
    samples: number,
    length: number,
    rate: number,
    side: number,
    parameters: number,
    count: number,
    out: number,
  ): void;

  tp_new(
    mode: number,
    channels: number,
    rate: number,
    precision: number,
    stretch: number,
    pitch: number,
    flags: number,
  ): number;
  tp_curve(engine: number, points: number, count: number): void;
  tp_push(engine: number, samples: number, frames: number): void;
  tp_available(engine: number): number;
  tp_pull(engine: number, out: number, maxFrames: number): number;
  tp_finish(engine: number): void;
  tp_free(engine: number): void;

  rs_noise_profile(samples: number, length: number, size: number, sums: number): number;
  rs_sound_learn(
    samples: number,
    length: number,
    size: number,
    vectors: number,
    iterations: number,
    out: number,
  ): void;
  rs_sound_remove(
    samples: number,
    channels: number,
    length: number,
    size: number,
    bases: number,
    vectors: number,
    freeVectors: number,
    iterations: number,
    strength: number,
    reduction: number,
    sensitivity: number,
    speech: number,
    rate: number,
    suppression: number,
  ): void;
  rs_declick(
    samples: number,
    length: number,
    detection: number,
    discrimination: number,
    maxLength: number,
    oversample: number,
    passes: number,
  ): number;
  /** May return more than `maxClicks`. Only `maxClicks` are written. */
  rs_click_detect(
    samples: number,
    length: number,
    detection: number,
    discrimination: number,
    maxLength: number,
    oversample: number,
    out: number,
    maxClicks: number,
  ): number;
  /** Interpolates `count` samples from `start` on. Returns 0 if that fails. */
  rs_fill_gap(samples: number, length: number, start: number, count: number): number;
  /**
   * Repairs a detected click by interpolation, with a margin on each side. Returns 0 and changes nothing if the click
   * may be part of the sound.
   */
  rs_repair_click(
    samples: number,
    length: number,
    start: number,
    count: number,
    margin: number,
    level: number,
  ): number;
  rs_heal_gap(samples: number, length: number, start: number, count: number): number;
  rs_declip(samples: number, length: number, level: number, minRun: number, method: number): number;

  /** 0 for settings that FLAC does not support. */
  flac_new(rate: number, channels: number, depth: number, level: number): number;
  flac_block_size(encoder: number): number;
  flac_input(encoder: number): number;
  flac_encode(encoder: number, frames: number): number;
  flac_start_part(encoder: number, block: number): void;
  flac_count(encoder: number, frames: number, bytes: number): void;
  flac_output(encoder: number): number;
  flac_streaminfo(encoder: number): number;
  flac_free(encoder: number): void;

  unflac_new(inputBytes: number, channels: number, depth: number, blockFrames: number): number;
  unflac_input(decoder: number): number;
  unflac_read(decoder: number, at: number, length: number): number;
  unflac_start(decoder: number): number;
  unflac_position(decoder: number): number;
  unflac_frames(decoder: number): number;
  unflac_output(decoder: number): number;
  unflac_free(decoder: number): void;
}

/** Edits the audio within a time-frequency mask. `first` is the sample in the middle of the mask's first column. */
type MaskedEdit = (
  samples: number,
  length: number,
  out: number,
  mask: number,
  columns: number,
  size: number,
  hop: number,
  first: number,
) => void;
