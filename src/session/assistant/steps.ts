import { clamp, roundTo } from '../../core/numbers';
import { amplify } from '../../effects/catalogue/amplify';
import { deesser } from '../../effects/catalogue/deesser';
import { dehummer } from '../../effects/catalogue/dehummer';
import { denoise } from '../../effects/catalogue/denoise';
import { dereverb } from '../../effects/catalogue/dereverb';
import { dynamics } from '../../effects/catalogue/dynamics';
import { hardLimiter } from '../../effects/catalogue/hard-limiter';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import { stereoExpander } from '../../effects/catalogue/stereo-expander';
import { studioReverb } from '../../effects/catalogue/studio-reverb';
import { vocalEnhancer } from '../../effects/catalogue/vocal-enhancer';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import type { RackSlot } from '../../effects/rack/rack';
import { assistantEqShapes, assistantReverbSpaces, type NamedValues } from './choices';
import { assistantAmountFraction, assistantLoudnessGain } from './defaults';
import type { AssistantItems, SoundAssistantSettings } from './settings';

/** An effect of the chain that implements the settings. */
export interface AssistantStep {
  readonly id: string;
  readonly effect: string;
  readonly values: EffectValues;
}

export interface AssistantStepOptions {
  /** Whether to include the effects that change the sound, except for its level. Default: true. */
  sound?: boolean;
  /** Whether to include the gain to the loudness target, and its limiter. Default: true. */
  loudness?: boolean;
  /** Whether to include the level of "Clip Volume". Clips apply it as their gain. Default: false. */
  volume?: boolean;
  /** The number of channels. Mono has no pan and no stereo width. Default: 2. */
  channels?: number;
}

type Equalizer = Partial<typeof parametricEq.defaults>;

const noBands: Equalizer = {
  band1On: false,
  band2On: false,
  band3On: false,
  band4On: false,
  band5On: false,
};

/** Converts settings to a chain of effects, in the order of processing. */
export function assistantEffectSteps(
  settings: SoundAssistantSettings,
  { sound = true, loudness = true, volume = false, channels = 2 }: AssistantStepOptions = {},
): AssistantStep[] {
  const level = clamp(settings.volume.level, -60, 30);
  const isMatched = settings.loudness.on && settings.loudness.measured !== null;
  const steps: (AssistantStep | false)[] = [
    ...(sound ? soundSteps(settings, channels > 1) : []),
    loudness && (isMatched || raisesPeaks(settings)) && loudnessStep(assistantLoudnessGain(settings)),
    volume && level !== 0 && step('volume', amplify, { left: level, right: level, linked: true }),
  ];
  return steps.filter((made) => made !== false);
}

function soundSteps(
  { repair, clarity, creative, pan }: SoundAssistantSettings,
  hasSides: boolean,
): (AssistantStep | false)[] {
  return [
    ...repairSteps(repair),
    ...claritySteps(clarity),
    ...creativeSteps(creative, hasSides),
    hasSides &&
      pan?.on === true &&
      pan.value !== 0 &&
      step('pan', stereoExpander, { ...centered, centerPan: Math.round(pan.value) }),
  ];
}

/** Converts settings to the effect slots of a clip or a rack. */
export function assistantRackSlots(
  settings: SoundAssistantSettings,
  options?: AssistantStepOptions,
): RackSlot[] {
  return assistantEffectSteps(settings, options).map(toRackSlot);
}

export function toRackSlot({ id, effect, values }: AssistantStep): RackSlot {
  return { id: `sa-${id}`, effect, values, enabled: true };
}

/** The true-peak ceiling after the gain to the loudness target, in dB. */
export const loudnessCeiling = -1;

/** Applies a gain in dB and limits the peaks, as Match Loudness does. */
export function loudnessStep(gain: number): AssistantStep {
  return step('loudness', hardLimiter, {
    ceiling: loudnessCeiling,
    inputBoost: gain,
    lookahead: 12,
    release: 200,
    link: true,
    truePeak: 1,
  });
}

const centered: Partial<typeof stereoExpander.defaults> = { centerPan: 0, width: 100, gain: 0 };

function step<Values extends EffectValues>(
  id: string,
  effect: EffectDefinition<Values>,
  values: Partial<NoInfer<Values>>,
): AssistantStep {
  return { id, effect: effect.id, values };
}

/** The amount of an item, from 0 to 1. 0: the item or its section is off. */
function amountOf(section: AssistantItems | undefined, id: string): number {
  const item = section?.on ? section.items[id] : undefined;
  return item?.on ? assistantAmountFraction(item.amount) : 0;
}

function repairSteps(section: AssistantItems | undefined): (AssistantStep | false)[] {
  const [rumble, hum, noise, reverb, ess] = ['rumble', 'hum', 'noise', 'reverb', 'ess'].map((id) =>
    amountOf(section, id),
  );
  return [
    rumble > 0 &&
      step('rumble', parametricEq, {
        ...noBands,
        hpOn: true,
        hpFreq: Math.round(40 + 110 * rumble),
        hpSlope: rumble > 0.6 ? 6 : 4,
      }),
    hum > 0 &&
      step('hum', dehummer, {
        frequency: section!.items.hum.freq === 50 ? 50 : 60,
        q: 30,
        gain: Math.round(-(12 + 48 * hum)),
        harmonics: Math.round(2 + 10 * hum),
        slope: 75,
        humOnly: false,
      }),
    noise > 0 && step('noise', denoise, { amount: Math.round(10 + 80 * noise), focus: 0, gain: 0 }),
    reverb > 0 &&
      step('dereverb', dereverb, {
        amount: Math.round(10 + 80 * reverb),
        focus: 0,
        gain: roundTo(2 * reverb, 1),
        decay: 800,
      }),
    ess > 0 &&
      step('ess', deesser, {
        mode: 1,
        frequency: 6500,
        bandwidth: 3000,
        threshold: Math.round(-(18 + 24 * ess)),
        reduction: Math.round(4 + 16 * ess),
        sibilanceOnly: false,
      }),
  ];
}

/** Whether an effect after the dynamics processor can raise peaks above its limiter. */
function raisesPeaks({ clarity }: SoundAssistantSettings): boolean {
  return amountOf(clarity, 'eq') > 0 || (clarity?.on === true && clarity.items.enhance.on);
}

function claritySteps(section: AssistantItems | undefined): (AssistantStep | false)[] {
  const [dynamicsAmount, eq] = ['dynamics', 'eq'].map((id) => amountOf(section, id));
  const enhance = section?.on ? section.items.enhance : null;
  return [
    dynamicsAmount > 0 &&
      step('dynamics', dynamics, {
        gateOn: false,
        compOn: true,
        threshold: Math.round(-(10 + 22 * dynamicsAmount)),
        ratio: roundTo(1.5 + 4.5 * dynamicsAmount, 1),
        knee: 8,
        expOn: dynamicsAmount > 0.5,
        expThreshold: -55,
        expRatio: 1.5,
        limOn: true,
        limThreshold: -1,
        attack: 5,
        release: 150,
        detection: 1,
        link: true,
        makeup: roundTo(7 * dynamicsAmount, 1),
      }),
    eq > 0 && step('eq', parametricEq, { ...noBands, ...eqShape(section!.items.eq.preset, eq) }),
    enhance?.on === true &&
      step('enhance', vocalEnhancer, { mode: enhance.voice === 'female' ? 1 : 0, amount: 100 }),
  ];
}

/** An amount of 2/3 gives the original gains. */
function eqShape(id: string | undefined, amount: number): Equalizer {
  const shape = valuesOf(assistantEqShapes, id);
  const gains = parametricEq.bands!.flatMap(({ gain }) => {
    const original = gain && shape[gain];
    return original ? [[gain, roundTo(Number(original) * 1.5 * amount, 1)]] : [];
  });
  return { ...shape, ...Object.fromEntries(gains) };
}

function creativeSteps(section: AssistantItems | undefined, hasSides: boolean): (AssistantStep | false)[] {
  const reverb = amountOf(section, 'reverb');
  const width = section?.on ? section.items.width : null;
  return [
    reverb > 0 &&
      step('reverb', studioReverb, {
        ...valuesOf(assistantReverbSpaces, section!.items.reverb.preset),
        dry: 100,
        wet: Math.round(70 * reverb),
      }),
    hasSides &&
      width?.on === true &&
      step('width', stereoExpander, { ...centered, width: clamp(Math.round(width.amount), 0, 300) }),
  ];
}

function valuesOf<Values>(choices: readonly NamedValues<Values>[], id: string | undefined): Partial<Values> {
  return (choices.find((choice) => choice.id === id) ?? choices[0]).values;
}
