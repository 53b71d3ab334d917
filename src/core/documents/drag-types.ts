/** The drag data type for documents from the Files panel. The data is the document's id. */
export const documentDragType = 'application/x-quavelle-file';
