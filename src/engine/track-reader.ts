import type { ChannelMap } from './channel-map';
import type { CaptureReport } from './threads/capture-messages';
import type { TrackCommand } from './threads/track-messages';
import TrackWorker from './threads/track-worker?worker&inline';

/** The MediaStreamTrackProcessor API, which only Chromium has so far. */
type TrackProcessor = new (init: {
  track: MediaStreamTrack;
  maxBufferSize: number;
}) => { readonly readable: ReadableStream<AudioData> };

/** The length of the queue in blocks: the most that browsers allow, which is some minutes. */
const maxQueuedBlocks = 65_535;

/**
 * Records an input without the audio context. That runs by the clock of the output device, from which the clock of a
 * microphone drifts, so that browsers insert silence or drop samples every few minutes.
 */
export interface TrackReader {
  /** The sample rate. */
  readonly rate: number;
  /** Resolves when it can record. */
  readonly ready: Promise<void>;
  /** Switched off, it still delivers the input up to now, and then `end`. Ends itself with the track. */
  record(on: boolean): void;
}

/** Null: the browser doesn't support it. */
export function createTrackReader(
  stream: MediaStream,
  map: ChannelMap,
  receive: (report: CaptureReport) => void,
): TrackReader | null {
  const { MediaStreamTrackProcessor: Processor } = globalThis as {
    MediaStreamTrackProcessor?: TrackProcessor;
  };
  const [track] = stream.getAudioTracks();
  const { sampleRate: rate } = track.getSettings();
  if (!Processor || !rate) return null;
  const worker = new TrackWorker();
  const ready = new Promise<void>((resolve) => {
    worker.onmessage = ({ data }: MessageEvent<CaptureReport>) => {
      if (data.type === 'arrival') resolve();
      else receive(data);
    };
  });
  const post = (command: TrackCommand, transfer: Transferable[] = []) =>
    worker.postMessage(command, transfer);
  const { readable } = new Processor({ track, maxBufferSize: maxQueuedBlocks });
  post({ type: 'read', readable, map }, [readable]);
  return { rate, ready, record: (on) => post({ type: 'record', on }) };
}
