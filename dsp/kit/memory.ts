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

/** The size of the header before each block, a multiple of 16 to keep the blocks aligned. */
const header: u32 = 32;
const minBlock: u32 = 2 * header;
const freeListCount: u32 = 128;
const freeLists: usize = memory.data(4096, 16);

/** The header that closes the module's memory. New memory becomes a free block from here. */
let end: Block = firstBlock();

/** Enough memory for most instances, in bytes. */
export const defaultReserve: u32 = 32 << 20;

/** A block of the open instance. 0: none yet. */
let instanceBlock: usize = 0;

/** The size of the areas that small blocks are allocated from. */
const smallBlockArea: u32 = 1024;
/** The address for the instance's next small block, and the bytes that are left there. */
let smallBlockPointer: usize = 0;
let smallBlockSpace: u32 = 0;

/** The header of an object: the address of a block of its instance and, for the compiler, its class and its size. */
const objectHeader: u32 = 16;

/** A block of `bytes` bytes for the caller's samples, or 0 when memory is exhausted. */
export function mem_alloc(bytes: u32): usize {
  return allocateBlock(bytes);
}

export function mem_free(ptr: usize, _bytes: u32): void {
  release(ptr);
}

/**
 * Opens a new instance or that of `handle`, which owns everything that is allocated from here on. Returns whether
 * `need` bytes are available: then none of its allocations can fail.
 */
export function openInstance(need: u32 = defaultReserve, handle: usize = 0): bool {
  instanceBlock = handle ? instanceOf(handle) : 0;
  smallBlockSpace = 0;
  const probe = allocateBlock(need);
  release(probe);
  return probe != 0;
}

/** Closes the open instance, and returns the handle of the object. */
export function closeInstance<T>(object: T): usize {
  instanceBlock = 0;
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
  const ptr = allocateBlock(bytes);
  if (ptr == 0) unreachable();
  if (instanceBlock) linkAfter(blockOf(ptr), blockOf(instanceBlock));
  else instanceBlock = ptr;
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
  store<u32>(ptr - 12, <u32>instanceBlock);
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
  if (size > smallBlockArea) return allocate(bytes);
  if (size > smallBlockSpace) {
    smallBlockPointer = allocate(smallBlockArea);
    smallBlockSpace = smallBlockArea;
  }
  const ptr = smallBlockPointer;
  smallBlockPointer += size;
  smallBlockSpace -= size;
  return ptr;
}

/** Frees one block before its instance, as when a longer table replaces it. */
export function release(ptr: usize): void {
  if (ptr == 0) return;
  let block = blockOf(ptr);
  unlink(block);
  const above = blockAbove(block);
  if (above.free) {
    unlink(above);
    block.size += above.size;
  }
  if (block.below) {
    const below = blockBelow(block);
    if (below.free) {
      unlink(below);
      below.size += block.size;
      block = below;
    }
  }
  addToFreeList(block);
}

/** Allocates a block that belongs to no instance yet. Returns 0 if the memory is exhausted. */
function allocateBlock(bytes: u32): usize {
  if (bytes > 0xfff00000) return 0;
  const size = max((bytes + header + 15) & ~15, minBlock);
  const block = findFree(size);
  if (changetype<usize>(block) == 0) return 0;
  unlink(block);
  const rest = block.size - size;
  if (rest >= minBlock) {
    block.size = size;
    const upper = blockAbove(block);
    upper.size = rest;
    upper.below = size;
    addToFreeList(upper);
  }
  block.free = 0;
  initializeList(block);
  return addressOf(block);
}

function findFree(size: u32): Block {
  for (let list = freeListOf(size); list < freeListCount; list++) {
    const head = changetype<Block>(freeLists + list * header);
    for (let block = head.next; block != head; block = block.next) {
      if (block.size >= size) return block;
    }
  }
  return grow(size);
}

/** Grows the memory until the last free block has `size` bytes. Returns 0 if that fails. */
function grow(size: u32): Block {
  const last = blockBelow(end);
  const lacking = end.below && last.free ? size - last.size : size;
  if (memory.grow(<i32>((lacking + 0xffff) >> 16)) < 0) return changetype<Block>(0);
  const block = end;
  const below = block.below;
  end = changetype<Block>((memory.size() << 16) - header);
  block.size = <u32>(changetype<usize>(end) - changetype<usize>(block));
  end.size = 0;
  end.free = 0;
  initializeList(block);
  block.below = below;
  release(addressOf(block));
  return blockBelow(end);
}

/** Adds a block to the free list of its size. */
function addToFreeList(block: Block): void {
  block.free = 1;
  blockAbove(block).below = block.size;
  linkAfter(block, changetype<Block>(freeLists + freeListOf(block.size) * header));
}

/** Each doubling of the size has four free lists. */
function freeListOf(size: u32): u32 {
  const octave = 31 - clz(size);
  return (octave << 2) + ((size >> (octave - 2)) & 3);
}

function firstBlock(): Block {
  for (let list: u32 = 0; list < freeListCount; list++)
    initializeList(changetype<Block>(freeLists + list * header));
  const base = (__heap_base + 15) & ~15;
  if (base + header > (<usize>memory.size()) << 16) memory.grow(1);
  const first = changetype<Block>(base);
  const last = changetype<Block>(((<usize>memory.size()) << 16) - header);
  first.below = 0;
  last.size = 0;
  last.free = 0;
  if (last != first) {
    first.size = <u32>(changetype<usize>(last) - base);
    addToFreeList(first);
  }
  return last;
}

function initializeList(block: Block): void {
  block.next = block;
  block.previous = block;
}

function linkAfter(block: Block, other: Block): void {
  block.next = other.next;
  block.previous = other;
  other.next.previous = block;
  other.next = block;
}

function unlink(block: Block): void {
  block.next.previous = block.previous;
  block.previous.next = block.next;
}

function blockOf(ptr: usize): Block {
  return changetype<Block>(ptr - header);
}

function addressOf(block: Block): usize {
  return changetype<usize>(block) + header;
}

function blockAbove(block: Block): Block {
  return changetype<Block>(changetype<usize>(block) + block.size);
}

function blockBelow(block: Block): Block {
  return changetype<Block>(changetype<usize>(block) - block.below);
}
