/** The globals of the audio thread, which the DOM types lack. */
interface AudioThread {
  readonly sampleRate: number;
  /** In seconds, at the start of the block being processed. */
  readonly currentTime: number;
  readonly AudioWorkletProcessor: new () => { readonly port: MessagePort };
  registerProcessor(name: string, processor: new () => AudioProcessor): void;
}

export interface AudioProcessor {
  /** Called for every block. False lets the thread drop the processor. */
  process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean;
}

export const audioThread = globalThis as unknown as AudioThread;
