/**
 * What passes between the page and one job of a worker. Each worker has its own protocol, in a file that both sides
 * import.
 */
export interface ThreadProtocol {
  request: unknown;
  /** Absent: the job only says that it is done. */
  result?: unknown;
  /** What a job tells on its way, such as its progress or a piece of a long result, and what it asks for. */
  part?: unknown;
  /** What the page answers when a job asks. */
  answer?: unknown;
}

export type ThreadCommand<Protocol extends ThreadProtocol> =
  | { type: 'start'; id: number; request: Protocol['request'] }
  | { type: 'answer'; id: number; question: number; answer: Protocol['answer'] }
  /** Nobody wants the job's result any more. */
  | { type: 'abort'; id: number };

export type ThreadReport<Protocol extends ThreadProtocol> =
  /** The worker holds this lock for as long as it lives. */
  | { type: 'alive'; lock: string }
  /** With a number where the job waits for an answer. */
  | { type: 'part'; id: number; part: Protocol['part']; question?: number }
  | { type: 'done'; id: number; result: Protocol['result'] }
  /** The name tells errors of the browser from the program's own. */
  | { type: 'error'; id: number; name: string; message: string };

const moving = new WeakMap<object, Transferable[]>();

/**
 * Marks arrays within a message that move to the other thread when it is sent, in place of being copied. The sender
 * cannot use them any more: never do this with samples that documents share.
 */
export function transfer<Message extends object>(
  message: Message,
  arrays: readonly ArrayBufferView<ArrayBuffer>[],
): Message {
  moving.set(message, [...new Set(arrays.map(({ buffer }) => buffer))]);
  return message;
}

/** What moves with a message. */
export function transferred(message: unknown): Transferable[] {
  return moving.get(message as object) ?? [];
}
