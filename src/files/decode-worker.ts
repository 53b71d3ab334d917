import type { DecodeReply } from './decode-messages';
import { decodeLongFile } from './formats/decode';

addEventListener('message', async ({ data: file }: MessageEvent<Blob>) => {
  try {
    const audio = await decodeLongFile(file);
    reply(
      { type: 'decoded', audio },
      audio.channels.map(({ buffer }) => buffer),
    );
  } catch (error) {
    reply({ type: 'failed', message: (error as Error).message });
  }
});

function reply(message: DecodeReply, transfer: Transferable[] = []): void {
  postMessage(message, { transfer });
}
