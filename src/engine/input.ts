import { beginInputSession, endInputSession } from './audio-session';
import { type ChannelMap, isIdentityMap, maxChannels } from './channel-map';
import { type CaptureReport, captureName } from './threads/capture-messages';

/** An open audio input. */
export interface AudioInput {
  readonly stream: MediaStream;
  /** The device, with all its channels. */
  readonly src: AudioNode;
  /** The recorded channels. Connect it to the output for input monitoring. */
  readonly recorded: AudioNode;
  /** The node that `src` feeds, on the way to the capture. */
  readonly captureInput: AudioNode;
  readonly node: AudioWorkletNode;
  readonly channels: number;
  /** Resolves when the first input has arrived. */
  readonly arrival: Promise<void>;
}

/**
 * Opens an input device without echo cancellation, noise suppression and automatic gain. Close the stream with
 * `closeStream`.
 */
export async function requestInput(deviceId?: string): Promise<MediaStream> {
  beginInputSession();
  try {
    return await navigator.mediaDevices.getUserMedia({
      audio: {
        deviceId: deviceId ? { exact: deviceId } : undefined,
        echoCancellation: false,
        noiseSuppression: false,
        autoGainControl: false,
        // If a page requests fewer channels than the device has, browsers downmix them: the third microphone would be
        // in the first channel.
        channelCount: { ideal: maxChannels },
      },
    });
  } catch (error) {
    endInputSession();
    // WebKit reports unmet constraints if there is no input at all.
    const lacksInput = !deviceId && (error as DOMException).name === 'OverconstrainedError';
    throw lacksInput ? new DOMException('There is no audio input.', 'NotFoundError') : error;
  }
}

export function closeStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) {
    // A listener would keep the track and its nodes from being garbage-collected for as long as the page lives.
    track.onended = null;
    track.stop();
  }
  endInputSession();
}

/** Connects an input to a new capture, which reports to `receive`. */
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
  if (isIdentityMap(map) && deviceChannels <= 2) {
    src.connect(node);
    return { stream, src, recorded: src, captureInput: node, node, channels: deviceChannels, arrival };
  }
  const available = Math.max(deviceChannels, ...map.map((channel) => channel + 1));
  const splitter = context.createChannelSplitter(available);
  const merger = context.createChannelMerger(2);
  map.forEach((channel, side) => {
    if (channel >= 0) splitter.connect(merger, channel, side);
  });
  src.connect(splitter);
  merger.connect(node);
  return { stream, src, recorded: merger, captureInput: splitter, node, channels: 2, arrival };
}
