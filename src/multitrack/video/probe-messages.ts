import type { PictureFacts } from './probe';

export interface ProbeProtocol {
  request: Blob;
  result: PictureFacts | null;
}
