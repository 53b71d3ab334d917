import { LiveWaveshaper } from '../distortion/live-waveshaper';
import { cabinetSections, lastCabinet, tuneCabinet } from '../guitar/cabinets';
import { lastPedal, pedalDrive, pedalSections, tunePedal, writePedal } from '../guitar/pedals';
import { Sustainer } from '../guitar/sustainer';
import { clamp } from '../kit/clamp';
import { decibelsToGain } from '../kit/decibels';
import { FilterDesign } from '../kit/filter-design';
import { addFloats, copyFloats, pointerTo } from '../kit/floats';
import { Gain } from '../kit/gain';
import { allocateFloats } from '../kit/memory';
import { Sections } from '../kit/sections';
import { DryWetEffect, maxWetFrames } from './dry-wet-effect';

const compression = 0;
const pedalType = 1;
const distortion = 2;
const cabinetType = 3;
const cabinetAmount = 4;
const filterType = 5;
const filterFrequency = 6;
const resonance = 7;
const mix = 8;
const output = 9;
const compressorBypass = 10;
const pedalBypass = 11;
const cabinetBypass = 12;
const filterBypass = 13;

const latency: i32 = 27;

/** Kind 91: a signal chain for guitars, with a compressor, a pedal, a cabinet and a resonant filter. */
export class GuitarSuite extends DryWetEffect {
  private design: FilterDesign;
  private sustainer: Sustainer;
  private tone: Sections = new Sections(pedalSections);
  private pedal: LiveWaveshaper;
  private drawnPedal: i32 = -1;
  private cabinet: Sections = new Sections(cabinetSections);
  private cabinetLevel: Gain = new Gain();
  /** The signal that bypasses the cabinet. */
  private direct: usize;
  private directLevel: Gain = new Gain();
  private filter: Sections = new Sections(1);

  constructor(rate: f32, channels: i32) {
    super(rate, channels, latency);
    this.design = new FilterDesign(rate);
    this.sustainer = new Sustainer(rate);
    this.pedal = new LiveWaveshaper(rate, channels, latency);
    this.direct = allocateFloats(channels * maxWetFrames);
  }

  clear(): void {
    super.clear();
    this.sustainer.clear();
    this.tone.clear();
    this.pedal.clear();
    this.cabinet.clear();
    this.filter.clear();
  }

  tune(frames: i32): void {
    const rampFrames = this.rampFrames;
    this.sustainer.amount = this.factor(compression) * (1 - clamp(this.value(compressorBypass), 0, 1));
    this.tunePedal(rampFrames);
    this.tuneCabinet(frames, rampFrames);
    this.tuneFilter(rampFrames);
    this.setMix(this.factor(mix), decibelsToGain(clamp(this.value(output), -24, 12)), frames);
  }

  protected renderWet(samples: usize, stride: usize, frames: i32): void {
    const other = this.channels > 1 ? samples + stride : samples;
    this.sustainer.process(samples, other, frames);
    this.tone.process(samples, other, frames);
    this.pedal.process(samples, stride, frames);
    const directStride = pointerTo(0, maxWetFrames);
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      copyFloats(this.direct + channel * directStride, samples + channel * stride, frames);
    }
    this.cabinet.process(samples, other, frames);
    this.cabinetLevel.applyToChannels(samples, stride, this.channels, frames);
    this.directLevel.applyToChannels(this.direct, directStride, this.channels, frames);
    for (let channel: usize = 0; channel < <usize>this.channels; channel++) {
      addFloats(samples + channel * stride, this.direct + channel * directStride, frames);
    }
    this.filter.process(samples, other, frames);
  }

  private tunePedal(rampFrames: i32): void {
    const type = this.isOn(pedalBypass) ? 0 : <i32>clamp(this.setting(pedalType) + 1, 1, <f32>lastPedal);
    if (type != this.drawnPedal) {
      this.drawnPedal = type;
      writePedal(this.pedal.upper, type, 0);
      writePedal(this.pedal.lower, type, 1);
      this.pedal.updateCurves();
    }
    tunePedal(this.tone, this.design, type, rampFrames);
    const drive = pedalDrive(type, clamp(this.setting(distortion) / 100, 0, 1));
    this.pedal.tune(decibelsToGain(drive), 0, rampFrames);
  }

  private tuneCabinet(frames: i32, rampFrames: i32): void {
    const type = this.isOn(cabinetBypass) ? 0 : <i32>clamp(this.setting(cabinetType), 0, <f32>lastCabinet);
    tuneCabinet(this.cabinet, this.design, type, rampFrames);
    const amount = this.factor(cabinetAmount);
    this.cabinetLevel.rampTo(amount, frames);
    this.directLevel.rampTo(1 - amount, frames);
  }

  private tuneFilter(rampFrames: i32): void {
    const section = this.filter.at(0);
    const type = this.isOn(filterBypass) ? 0 : <i32>this.setting(filterType);
    const frequency = clamp(this.setting(filterFrequency), 20, 20000);
    // The peak at the cutoff frequency reaches 24 dB.
    const q = 0.707 * Mathf.pow(22, clamp(this.setting(resonance) / 100, 0, 1));
    if (type == 1) this.design.lowpass(section, frequency, q, rampFrames);
    else if (type == 2) this.design.highpass(section, frequency, q, rampFrames);
    else if (type == 3) this.design.bandpass(section, frequency, q, rampFrames);
    else section.rampToBypass(rampFrames);
  }

  private factor(index: i32): f32 {
    return clamp(this.value(index) / 100, 0, 1);
  }
}
