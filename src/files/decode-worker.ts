import type { DecodeReply } from './decode-messages';
import { openLongFile } from './formats/decode';

addEventListener('message', async ({ data: file }: MessageEvent<Blob>) => {
  try {
    const { facts, parts } = await openLongFile(file);
    for await (const channels of parts) {
      reply(
        { type: 'part', channels },
        channels.map(({ buffer }) => buffer),
      );
    }
    reply({ type: 'done', facts });
  } catch (error) {
    reply({ type: 'failed', message: (error as Error).message });
  }
});

function reply(message: DecodeReply, transfer: Transferable[] = []): void {
  postMessage(message, { transfer });
}
