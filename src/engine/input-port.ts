import { cancellation, UserError } from '../core/command';
import type { ChannelMap } from './channel-map';
import { type AudioInput, closeStream, connectInput, requestInput } from './input';
import { keepsUntakenInput } from './input-latency';
import type { CaptureCommand, CaptureReport } from './threads/capture-messages';
import { createTrackReader, type TrackReader } from './track-reader';

/** Several times what a device delivers at once, and less than browsers keep. */
const reserveMs = 30;
/** A device may take its time to start, or never deliver anything. */
const longestSilenceMs = 1000;
/** Wireless headsets switch to their microphone first. */
const longestStartMs = 3000;

export interface InputWish {
  /** Default: the system's. */
  deviceId?: string;
  /** Records every sample of the device, but not in sync with playback. */
  exact?: boolean;
}

export interface InputListener {
  receive(report: CaptureReport): void;
  /** The device went away. The port has closed it. */
  lost(): void;
}

/** Holds the one input that can be open. */
export class InputPort {
  input: AudioInput | null = null;
  /** Records an `exact` input. Null: the capture records. */
  reader: TrackReader | null = null;
  recording = false;
  /** Device channels of the next input that is opened. */
  map: ChannelMap = [0, 1];
  /** Counts what has been asked of the port, so that a device that opens late knows it is not wanted. */
  #requests = 0;
  readonly #listener: InputListener;

  constructor(listener: InputListener) {
    this.#listener = listener;
  }

  /** Opens a device in place of the one before. The stream that takes it is asked for when it is there. */
  async open({ deviceId, exact }: InputWish, openOutput: () => Promise<AudioContext>): Promise<AudioInput> {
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
    await this.#gatherReserve(input);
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
   * Gives a new input something in hand. Browsers pass it on as it comes, and the first time that the device is
   * late leaves a hole in the recording. Unplugged for a moment it gathers, and stays that much ahead. The capture
   * counts that time, which is right only once sound has come through, and the holes that a device leaves as it begins are
   * to be over by then. Firefox gathers by itself, but halts its audio
   * clock until the device delivers: what is said until then is lost.
   */
  async #gatherReserve(input: AudioInput): Promise<void> {
    const track = input.stream.getAudioTracks()[0] as MediaStreamTrack & {
      stats?: { deliveredFrames: number };
    };
    await nextChange(() => input.src.context.currentTime);
    await nextChange(() => track.stats?.deliveredFrames);
    await pause(reserveMs);
    if (keepsUntakenInput()) input.src.disconnect();
    else await Promise.race([input.arrival, pause(longestStartMs)]);
    await pause(reserveMs);
    if (this.input !== input) throw cancellation();
    input.src.connect(input.socket);
  }

  #post(command: CaptureCommand): void {
    this.input?.node.port.postMessage(command);
  }
}

/** Resolves when a count has gone on, if there is one. */
async function nextChange(read: () => number | undefined): Promise<void> {
  const before = read();
  const end = performance.now() + longestSilenceMs;
  while (before !== undefined && read() === before && performance.now() < end) await pause(1);
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
