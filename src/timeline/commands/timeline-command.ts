import { commandsOn } from '../../core/document-command';
import { TimelineDocument, type TimelineState } from '../../core/documents/timeline-document';

/** A command on the document in front, whatever it holds over time. Off while there is none. */
export const timelineCommand = commandsOn<TimelineDocument<TimelineState>>(({ active }) =>
  active instanceof TimelineDocument ? active : null,
);
