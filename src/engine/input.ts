import { expectInput, forgetInput } from './audio-session';
import { type ChannelMap, isStraight, mostChannels } from './channel-map';
import { type CaptureReport, captureName } from './threads/capture-messages';

/** An open audio input. */
export interface AudioInput {
  readonly stream: MediaStream;
  /** The device, with all its channels. */
  readonly src: AudioNode;
  /** What is recorded of it. Connect it to the output to hear the input itself. */
  readonly recorded: AudioNode;
  /** What it is plugged into, on its way to the capture. */
  readonly socket: AudioNode;
  readonly node: AudioWorkletNode;
  readonly channels: number;
  /** Resolves when the first of its sound has come in. */
  readonly arrival: Promise<void>;
}

/**
 * Asks for an input device, for the sound as it is: no echo, noise or gain processing. What it gives is handed to
 * `closeStream` in the end.
 */
export async function requestInput(deviceId?: string): Promise<MediaStream> {
  expectInput();
  try {
    return await navigator.mediaDevices.getUserMedia({
      audio: {
        deviceId: deviceId ? { exact: deviceId } : undefined,
        echoCancellation: false,
        noiseSuppression: false,
        autoGainControl: false,
        // Where a page takes fewer than the device has, browsers mix them: the third microphone would be in the first.
        channelCount: { ideal: mostChannels },
      },
    });
  } catch (error) {
    forgetInput();
    // WebKit complains of its wishes where there is no input at all.
    const isNone = !deviceId && (error as DOMException).name === 'OverconstrainedError';
    throw isNone ? new DOMException('There is no audio input.', 'NotFoundError') : error;
  }
}

export function closeStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) {
    // A listener would keep the track and all that it was connected to for as long as the page lives.
    track.onended = null;
    track.stop();
  }
  forgetInput();
}

/** Connects an input to a capture of its own, which reports to `receive`. */
export function connectInput(
  context: AudioContext,
  stream: MediaStream,
  map: ChannelMap,
  receive: (report: CaptureReport) => void,
): AudioInput {
  const src = context.createMediaStreamSource(stream);
  const deviceChannels = stream.getAudioTracks()[0]?.getSettings().channelCount ?? 1;
  const node = new AudioWorkletNode(context, captureName, { numberOfOutputs: 0 });
  const arrival = new Promise<void>((resolve) => {
    node.port.onmessage = ({ data }: MessageEvent<CaptureReport>) => {
      if (data.type === 'arrival') resolve();
      receive(data);
    };
  });
  if (isStraight(map) && deviceChannels <= 2) {
    src.connect(node);
    return { stream, src, recorded: src, socket: node, node, channels: deviceChannels, arrival };
  }
  const available = Math.max(deviceChannels, ...map.map((channel) => channel + 1));
  const splitter = context.createChannelSplitter(available);
  const merger = context.createChannelMerger(2);
  map.forEach((channel, side) => {
    if (channel >= 0) splitter.connect(merger, channel, side);
  });
  src.connect(splitter);
  merger.connect(node);
  return { stream, src, recorded: merger, socket: splitter, node, channels: 2, arrival };
}
