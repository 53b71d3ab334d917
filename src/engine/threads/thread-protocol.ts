/**
 * The messages between the page and a job in a worker. Each worker has its own protocol, in a file that both sides
 * import.
 */
export interface ThreadProtocol {
  request: unknown;
  /** Absent: no result. */
  result?: unknown;
  /** Messages of a running job: progress, parts of a long result, questions. */
  part?: unknown;
  /** The page's reply to a message that was sent with `ask`. */
  answer?: unknown;
}

export type ThreadCommand<Protocol extends ThreadProtocol> =
  | { type: 'start'; id: number; request: Protocol['request'] }
  | { type: 'answer'; id: number; question: number; answer: Protocol['answer'] }
  | { type: 'abort'; id: number };

export type ThreadReport<Protocol extends ThreadProtocol> =
  /** The worker holds this lock for as long as it lives. */
  | { type: 'alive'; lock: string }
  /** Has a `question` number if the job waits for an answer. */
  | { type: 'part'; id: number; part: Protocol['part']; question?: number }
  | { type: 'done'; id: number; result: Protocol['result'] }
  /** `name` distinguishes errors of the browser from the program's own. */
  | { type: 'error'; id: number; name: string; message: string };

const transferables = new WeakMap<object, Transferable[]>();

/**
 * Marks arrays of a message as transferable: they are moved, not copied, and the sender cannot use them any more. Never
 * do this with samples that documents share.
 */
export function transfer<Message extends object>(
  message: Message,
  arrays: readonly ArrayBufferView<ArrayBuffer>[],
): Message {
  transferables.set(message, [...new Set(arrays.map(({ buffer }) => buffer))]);
  return message;
}

/** The buffers to transfer with a message. */
export function transferablesOf(message: unknown): Transferable[] {
  return transferables.get(message as object) ?? [];
}
