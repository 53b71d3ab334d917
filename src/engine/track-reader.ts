import type { ChannelMap } from './channel-map';
import type { CaptureReport } from './threads/capture-messages';
import type { TrackCommand } from './threads/track-messages';
import TrackWorker from './threads/track-worker?worker&inline';

/** So far only Chromium lets a page read sound from a track. */
type TrackProcessor = new (init: {
  track: MediaStreamTrack;
  maxBufferSize: number;
}) => { readonly readable: ReadableStream<AudioData> };

/** The length of the queue in blocks: the most that browsers allow, which is some minutes. */
const maxQueued = 65_535;

/**
 * Records an input without the audio context, which runs by the clock of the output device. That of a microphone drifts
 * away from it, so that every few minutes browsers have to insert silence or to drop samples.
 */
export interface TrackReader {
  /** Frames a second. */
  readonly rate: number;
  /** Resolves when it can record. */
  readonly ready: Promise<void>;
  /** Switched off, it still delivers the input up to now, and then `end`. Ends itself with the track. */
  record(on: boolean): void;
}

/** Null where the browser can't. */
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
  const { readable } = new Processor({ track, maxBufferSize: maxQueued });
  post({ type: 'read', readable, map }, [readable]);
  return { rate, ready, record: (on) => post({ type: 'record', on }) };
}
