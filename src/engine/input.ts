import { expectInput, forgetInput } from './audio-session';
import { type ChannelMap, isStraight } from './channel-map';
import { type CaptureReport, captureName } from './threads/capture-messages';

/** An open audio input. */
export interface AudioInput {
  readonly stream: MediaStream;
  /** Connect it to the output to hear the input itself. */
  readonly src: AudioNode;
  /** What it is plugged into, on its way to the capture. */
  readonly socket: AudioNode;
  readonly node: AudioWorkletNode;
  readonly channels: number;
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
        channelCount: { ideal: 2 },
      },
    });
  } catch (error) {
    forgetInput();
    throw error;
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
  node.port.onmessage = ({ data }: MessageEvent<CaptureReport>) => receive(data);
  if (isStraight(map)) {
    src.connect(node);
    return { stream, src, socket: node, node, channels: deviceChannels };
  }
  const available = Math.max(deviceChannels, ...map.map((channel) => channel + 1));
  const splitter = context.createChannelSplitter(available);
  const merger = context.createChannelMerger(2);
  map.forEach((channel, side) => {
    if (channel >= 0) splitter.connect(merger, channel, side);
  });
  src.connect(splitter);
  merger.connect(node);
  return { stream, src, socket: splitter, node, channels: 2 };
}
