/** Under this type the Files panel hands over a document, by its id. */
export const documentDragType = 'application/x-quavelle-file';
