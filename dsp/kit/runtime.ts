/**
 * The functions that compiled code calls to create objects. Objects lie in the module's own memory and are freed with
 * their instance, so there is no garbage collector, and the negative stack size in the configuration keeps the
 * compiler from tracking references for one. The formatter can't parse decorated functions and ignores this file.
 */

import { allocateObject } from './memory';

// @ts-ignore: decorator
@global
function __new(size: usize, id: u32): usize {
  return allocateObject(<u32>size, id);
}

// @ts-ignore: decorator
@global
function __link(_parent: usize, _child: usize, _many: bool): void {}

// @ts-ignore: decorator
@global
function __visit(_object: usize, _cookie: u32): void {}
