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
  /** Switched off, it still delivers the input up to now, and then `end`. */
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
  /** Closes itself at the end of the recording. */
  let worker: Worker | null = null;
  const tell = (command: TrackCommand, transfer: Transferable[] = []) =>
    worker?.postMessage(command, transfer);
  return {
    rate,
    record(on) {
      if (!on) return tell({ type: 'end' });
      worker = new TrackWorker();
      worker.onmessage = ({ data }: MessageEvent<CaptureReport>) => receive(data);
      const { readable } = new Processor({ track, maxBufferSize: maxQueued });
      tell({ type: 'read', readable, map }, [readable]);
    },
  };
}
