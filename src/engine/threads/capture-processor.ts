import { type AudioProcessor, audioThread } from './audio-thread';
import { Capture } from './capture';
import { type CaptureCommand, captureName } from './capture-messages';

const quantumFrames = 128;

/** Runs a `Capture` on the audio thread. */
class CaptureProcessor extends audioThread.AudioWorkletProcessor implements AudioProcessor {
  readonly #capture = new Capture(audioThread.sampleRate, (report, transfer = []) =>
    this.port.postMessage(report, transfer),
  );
  #open = true;

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<CaptureCommand>) => {
      if (data.type === 'record') {
        this.#capture.record(data.on);
      } else {
        this.#capture.close();
        this.#open = false;
        // An open port keeps its listener, and with that the whole input, from being garbage-collected.
        this.port.close();
      }
    };
  }

  process([input]: Float32Array[][]): boolean {
    this.#capture.process(input, input[0]?.length ?? quantumFrames, audioThread.currentTime);
    return this.#open;
  }
}

audioThread.registerProcessor(captureName, CaptureProcessor);
