import type { MusicAnalysis, MusicBlock } from '../../session/remix/analysis';
import type { PlanOptions, RemixPlan } from '../../session/remix/plan';
import type { AlignedSpeech, AlignPrecision } from '../../session/speech-align';

/** Analyses the beats of music. The thread requests the audio block by block. */
export interface AnalyzeProtocol {
  request: { type: 'analyze'; rate: number; length: number };
  result: MusicAnalysis;
  part: { progress: number } | { from: number; to: number; used?: MusicBlock };
  answer: MusicBlock;
}

/** Plans a remix of analysed music. */
export interface PlanProtocol {
  /** `analysisId` identifies the analysis, so that the thread can cache values for it. */
  request: { type: 'plan'; analysisId: number; analysis: MusicAnalysis; options: PlanOptions };
  result: RemixPlan;
}

/** Aligns speech to the timing of a reference. */
export interface AlignProtocol {
  request: {
    type: 'align';
    reference: readonly Float32Array<ArrayBuffer>[];
    unaligned: readonly Float32Array<ArrayBuffer>[];
    rate: number;
    precision: AlignPrecision;
  };
  result: AlignedSpeech;
  part: { progress: number };
}
