/** A block of `bytes` bytes for the caller's samples, or 0 when memory is exhausted. */
export function mem_alloc(bytes: i32): usize {
  return heap.alloc(bytes);
}

export function mem_free(ptr: usize, _bytes: i32): void {
  heap.free(ptr);
}
