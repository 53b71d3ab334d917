/**
 * What the compiler calls when the code makes an object. Objects live in the module's own memory and go with
 * their instance, so there is no collector, and the configuration's negative stack size keeps the compiler
 * from tracking references for one. The formatter cannot read decorated functions and leaves this file out.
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
