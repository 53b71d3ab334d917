import { type AudioProcessor, audioThread } from './audio-thread';
import { type MixerCommand, mixerName } from './mixer-messages';
import { Player } from './player';

/** Runs a `Player` on the audio thread. */
class MixerProcessor extends audioThread.AudioWorkletProcessor implements AudioProcessor {
  readonly #player = new Player({
    rate: audioThread.sampleRate,
    time: () => audioThread.currentTime,
    post: (report, transfer = []) => this.port.postMessage(report, transfer),
  });

  constructor() {
    super();
    this.port.onmessage = ({ data }: MessageEvent<MixerCommand>) => this.#player.receive(data);
  }

  process(_inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    this.#player.render(output);
    return true;
  }
}

audioThread.registerProcessor(mixerName, MixerProcessor);
