import type { DecodeReply, DecodeRequest } from './decode-messages';
import { decodeAudioFile } from './formats/decode';

addEventListener('message', async ({ data: { file, name } }: MessageEvent<DecodeRequest>) => {
  try {
    const audio = await decodeAudioFile(await file.arrayBuffer(), name);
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
