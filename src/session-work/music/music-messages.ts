import type { MusicAnalysis, MusicBlock } from '../../session/remix/analysis';
import type { PlanOptions, RemixPlan } from '../../session/remix/plan';
import type { AlignedSpeech, AlignPrecision } from '../../session/speech-align';

/** Finds and describes the beats of music. The thread asks for the audio piece by piece. */
export interface AnalyzeProtocol {
  request: { type: 'analyze'; rate: number; length: number };
  result: MusicAnalysis;
  part: { progress: number } | { from: number; to: number; used?: MusicBlock };
  answer: MusicBlock;
}

/** Plans a remix of analysed music. */
export interface PlanProtocol {
  /** `song` is another number for each analysis, by which the thread knows one again. */
  request: { type: 'plan'; song: number; analysis: MusicAnalysis; options: PlanOptions };
  result: RemixPlan;
}

/** Gives speech the timing of a reference. */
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
