import { cancellation, UserError } from '../core/command';
import type { ChannelMap } from './channel-map';
import { type AudioInput, closeStream, connectInput, requestInput } from './input';
import { buffersDisconnectedInput } from './input-latency';
import type { CaptureCommand, CaptureReport } from './threads/capture-messages';
import { createTrackReader, type TrackReader } from './track-reader';

/** The length of the jitter buffer: several blocks of a device, and less than browsers buffer. */
const jitterBufferMs = 30;
/** A timeout for devices that start slowly or never deliver anything. */
const counterTimeoutMs = 1000;
/** A timeout for the first input. Wireless headsets have to switch to their microphone. */
const firstInputTimeoutMs = 3000;

export interface DeviceRequest {
  /** Default: the system's. */
  deviceId?: string;
  /** Records every sample of the device, by its own clock. */
  exact?: boolean;
}

export interface InputListener {
  receive(report: CaptureReport): void;
  /** The device has gone, and was closed. */
  lost(): void;
}

/** Manages the input. */
export class InputPort {
  input: AudioInput | null = null;
  /** Records an `exact` input. Null: the capture records. */
  reader: TrackReader | null = null;
  recording = false;
  /** Device channels of the next input that is opened. */
  map: ChannelMap = [0, 1];
  /** Counts requests. A device that opens late is closed again if the count has changed. */
  #requests = 0;
  readonly #listener: InputListener;

  constructor(listener: InputListener) {
    this.#listener = listener;
  }

  /** Opens a device, and closes the previous one. `openOutput` is called once the device is open. */
  async open(
    { deviceId, exact }: DeviceRequest,
    openOutput: () => Promise<AudioContext>,
  ): Promise<AudioInput> {
    if (this.recording) throw new UserError('A recording is running. Stop it first.');
    this.close();
    const request = this.#requests;
    const stream = await requestInput(deviceId);
    try {
      const context = await openOutput();
      if (request !== this.#requests) throw cancellation();
      const { map } = this;
      const receive = (report: CaptureReport) => this.#listener.receive(report);
      this.input = connectInput(context, stream, map, receive);
      this.reader = exact ? createTrackReader(stream, map, receive) : null;
    } catch (error) {
      closeStream(stream);
      throw error;
    }
    const { input } = this;
    stream.getAudioTracks()[0].onended = () => {
      if (this.input !== input) return;
      this.close();
      this.#listener.lost();
    };
    await Promise.all([
      this.#fillJitterBuffer(input),
      Promise.race([this.reader?.ready, sleep(firstInputTimeoutMs)]),
    ]);
    return input;
  }

  record(on: boolean): void {
    if (!this.input) return;
    this.recording = on;
    if (this.reader) this.reader.record(on);
    else this.#post({ type: 'record', on });
  }

  close(): void {
    this.#requests++;
    if (!this.input) return;
    this.record(false);
    this.#post({ type: 'close' });
    this.input.src.disconnect();
    closeStream(this.input.stream);
    this.input = null;
    this.reader = null;
  }

  /**
   * Creates a jitter buffer for a new input. Browsers pass input on immediately, so that the first late block of the
   * device leaves a gap in the recording. While it is disconnected for a moment, they buffer it, and keep that delay
   * afterwards. The capture measures the delay. For that, input must have arrived before, and the gaps that a starting
   * device leaves must be over. Firefox has a buffer of its own, but halts its audio clock until the device delivers:
   * input from before that is lost.
   */
  async #fillJitterBuffer(input: AudioInput): Promise<void> {
    const track = input.stream.getAudioTracks()[0] as MediaStreamTrack & {
      stats?: { deliveredFrames: number };
    };
    await nextChange(() => input.src.context.currentTime);
    await nextChange(() => track.stats?.deliveredFrames);
    await sleep(jitterBufferMs);
    if (buffersDisconnectedInput()) input.src.disconnect();
    else await Promise.race([input.arrival, sleep(firstInputTimeoutMs)]);
    await sleep(jitterBufferMs);
    if (this.input !== input) throw cancellation();
    input.src.connect(input.captureInput);
  }

  #post(command: CaptureCommand): void {
    this.input?.node.port.postMessage(command);
  }
}

/** Resolves when a counter has changed, if there is one, or after a timeout. */
async function nextChange(read: () => number | undefined): Promise<void> {
  const before = read();
  const end = performance.now() + counterTimeoutMs;
  while (before !== undefined && read() === before && performance.now() < end) await sleep(1);
}

function sleep(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
