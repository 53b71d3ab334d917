/**
 * The module's memory allocator. Each block contains its own size and that of the block below it, so that free
 * neighbours always merge. Blocks are in circular lists: free ones by size, used ones by instance.
 *
 * Every handle that the module returns is an instance. It owns all objects and blocks that are created between
 * `openInstance` and `closeInstance`, and `freeInstance` frees them together: kernels free nothing.
 */

@unmanaged
class Block {
  /** Size of the block below this one; 0 for the first. */
  below: u32;
  /** A multiple of 16 that counts this header. */
  size: u32;
  next: Block;
  previous: Block;
  free: u32;
}

/** In front of each block, so that it lies on a 16-byte boundary. */
const header: u32 = 32;
const smallestRest: u32 = 2 * header;
const rings: u32 = 128;
const freeRings: usize = memory.data(4096, 16);

/** The header that closes the module's memory. What memory grows by becomes a free block from here. */
let end: Block = firstBlock();

/** Enough memory for most instances, in bytes. */
export const usualNeed: u32 = 32 << 20;

/** A block of the open instance. 0: none yet. */
let member: usize = 0;

/** The address for the instance's next small block, and the bytes that are left there. */
const shelfBytes: u32 = 1024;
let shelf: usize = 0;
let shelfRest: u32 = 0;

/** In front of an object lie a block of its instance and, for the compiler, its class and its size. */
const objectHeader: u32 = 16;

/** A block of `bytes` bytes for the caller's samples, or 0 when memory is exhausted. */
export function mem_alloc(bytes: u32): usize {
  return take(bytes);
}

export function mem_free(ptr: usize, _bytes: u32): void {
  release(ptr);
}

/**
 * Opens a new instance or that of `handle`, which owns everything that is allocated from here on. Returns whether
 * `need` bytes are available: then none of its allocations can fail.
 */
export function openInstance(need: u32 = usualNeed, handle: usize = 0): bool {
  member = handle ? instanceOf(handle) : 0;
  shelfRest = 0;
  const room = take(need);
  release(room);
  return room != 0;
}

/** Closes the open instance, and returns the handle of the object. */
export function closeInstance<T>(object: T): usize {
  member = 0;
  return changetype<usize>(object);
}

/** Frees the object of a handle with everything that it owns. */
export function freeInstance(handle: usize): void {
  if (handle == 0) return;
  const first = blockOf(instanceOf(handle));
  while (first.next != first) release(addressOf(first.next));
  release(addressOf(first));
}

/** A block of the instance that an object belongs to. */
function instanceOf(object: usize): usize {
  return load<u32>(object - 12);
}

/** A block filled with zeros, on a 16-byte boundary. */
export function allocate(bytes: u32): usize {
  const ptr = reserve(bytes);
  memory.fill(ptr, 0, bytes);
  return ptr;
}

/** An uninitialized block. Takes constant time, so audio threads can use it. */
export function reserve(bytes: u32): usize {
  const ptr = take(bytes);
  if (ptr == 0) unreachable();
  if (member) join(blockOf(ptr), blockOf(member));
  else member = ptr;
  return ptr;
}

/** `count` floats, all 0. */
export function allocateFloats(count: i32): usize {
  return allocate((<u32>count) << 2);
}

/** `count` 64-bit floats, all 0. */
export function allocateDoubles(count: i32): usize {
  return allocate((<u32>count) << 3);
}

/** An object of a class that the compiler numbers `id`. */
export function allocateObject(size: u32, id: u32): usize {
  const ptr = allocateSmall(size + objectHeader) + objectHeader;
  store<u32>(ptr - 12, <u32>member);
  store<u32>(ptr - 8, id);
  store<u32>(ptr - 4, size);
  return ptr;
}

/**
 * A block filled with zeros that is freed with its instance, never before. Small ones are adjacent, so that they share
 * cache lines: an effect uses most of them for every block of sound.
 */
export function allocateSmall(bytes: u32): usize {
  const size = (bytes + 15) & ~15;
  if (size > shelfBytes) return allocate(bytes);
  if (size > shelfRest) {
    shelf = allocate(shelfBytes);
    shelfRest = shelfBytes;
  }
  const ptr = shelf;
  shelf += size;
  shelfRest -= size;
  return ptr;
}

/** Frees one block before its instance, as when a longer table replaces it. */
export function release(ptr: usize): void {
  if (ptr == 0) return;
  let block = blockOf(ptr);
  leave(block);
  const above = after(block);
  if (above.free) {
    leave(above);
    block.size += above.size;
  }
  if (block.below) {
    const below = before(block);
    if (below.free) {
      leave(below);
      below.size += block.size;
      block = below;
    }
  }
  shelve(block);
}

/** A block in a ring of its own, or 0. */
function take(bytes: u32): usize {
  if (bytes > 0xfff00000) return 0;
  const size = max((bytes + header + 15) & ~15, smallestRest);
  const block = findFree(size);
  if (changetype<usize>(block) == 0) return 0;
  leave(block);
  const rest = block.size - size;
  if (rest >= smallestRest) {
    block.size = size;
    const upper = after(block);
    upper.size = rest;
    upper.below = size;
    shelve(upper);
  }
  block.free = 0;
  alone(block);
  return addressOf(block);
}

function findFree(size: u32): Block {
  for (let ring = ringOf(size); ring < rings; ring++) {
    const shelf = changetype<Block>(freeRings + ring * header);
    for (let block = shelf.next; block != shelf; block = block.next) {
      if (block.size >= size) return block;
    }
  }
  return grow(size);
}

/** Grows the memory until the last free block has `size` bytes. Returns 0 if that fails. */
function grow(size: u32): Block {
  const last = before(end);
  const lacking = end.below && last.free ? size - last.size : size;
  if (memory.grow(<i32>((lacking + 0xffff) >> 16)) < 0) return changetype<Block>(0);
  const block = end;
  const below = block.below;
  end = changetype<Block>((memory.size() << 16) - header);
  block.size = <u32>(changetype<usize>(end) - changetype<usize>(block));
  end.size = 0;
  end.free = 0;
  alone(block);
  block.below = below;
  release(addressOf(block));
  return before(end);
}

/** Adds a block to the free list of its size. */
function shelve(block: Block): void {
  block.free = 1;
  after(block).below = block.size;
  join(block, changetype<Block>(freeRings + ringOf(block.size) * header));
}

/** Each doubling of the size has four free lists. */
function ringOf(size: u32): u32 {
  const octave = 31 - clz(size);
  return (octave << 2) + ((size >> (octave - 2)) & 3);
}

function firstBlock(): Block {
  for (let ring: u32 = 0; ring < rings; ring++) alone(changetype<Block>(freeRings + ring * header));
  const base = (__heap_base + 15) & ~15;
  if (base + header > (<usize>memory.size()) << 16) memory.grow(1);
  const first = changetype<Block>(base);
  const last = changetype<Block>(((<usize>memory.size()) << 16) - header);
  first.below = 0;
  last.size = 0;
  last.free = 0;
  if (last != first) {
    first.size = <u32>(changetype<usize>(last) - base);
    shelve(first);
  }
  return last;
}

function alone(block: Block): void {
  block.next = block;
  block.previous = block;
}

function join(block: Block, other: Block): void {
  block.next = other.next;
  block.previous = other;
  other.next.previous = block;
  other.next = block;
}

function leave(block: Block): void {
  block.next.previous = block.previous;
  block.previous.next = block.next;
}

function blockOf(ptr: usize): Block {
  return changetype<Block>(ptr - header);
}

function addressOf(block: Block): usize {
  return changetype<usize>(block) + header;
}

function after(block: Block): Block {
  return changetype<Block>(changetype<usize>(block) + block.size);
}

function before(block: Block): Block {
  return changetype<Block>(changetype<usize>(block) - block.below);
}
