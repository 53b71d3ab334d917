import { allocate } from '../kit/memory';

const chunk: usize = 64;

/** An incremental MD5 digest. */
export class Md5 {
  private a: u32 = 0x67452301;
  private b: u32 = 0xefcdab89;
  private c: u32 = 0x98badcfe;
  private d: u32 = 0x10325476;
  private length: u64 = 0;
  /** The bytes of an incomplete chunk. */
  private rest: usize = allocate(<u32>chunk * 2);

  add(from: usize, to: usize): void {
    const waiting = <usize>this.length % chunk;
    this.length += to - from;
    if (waiting > 0) {
      const missing = min(chunk - waiting, to - from);
      memory.copy(this.rest + waiting, from, missing);
      if (waiting + missing < chunk) return;
      this.digest(this.rest, this.rest + chunk);
      from += missing;
    }
    const end = to - ((to - from) % chunk);
    this.digest(from, end);
    memory.copy(this.rest, end, to - end);
  }

  /** Writes the 16 bytes of the digest; more bytes may still be added. */
  write(to: usize): void {
    const a = this.a;
    const b = this.b;
    const c = this.c;
    const d = this.d;
    const waiting = <usize>this.length % chunk;
    const padded = waiting < chunk - 8 ? chunk : 2 * chunk;
    const end = this.rest + padded;
    memory.fill(this.rest + waiting, 0, padded - waiting);
    store<u8>(this.rest + waiting, 0x80);
    store<u64>(end - 8, this.length << 3);
    this.digest(this.rest, end);
    store<u32>(to, this.a);
    store<u32>(to, this.b, 4);
    store<u32>(to, this.c, 8);
    store<u32>(to, this.d, 12);
    this.a = a;
    this.b = b;
    this.c = c;
    this.d = d;
  }

  /** Processes whole chunks. */
  private digest(from: usize, to: usize): void {
    let a = this.a;
    let b = this.b;
    let c = this.c;
    let d = this.d;
    for (; from < to; from += chunk) {
      const a0 = a;
      const b0 = b;
      const c0 = c;
      const d0 = d;

      a = step(f(b, c, d), a, b, load<u32>(from, 0), 0xd76aa478, 7);
      d = step(f(a, b, c), d, a, load<u32>(from, 4), 0xe8c7b756, 12);
      c = step(f(d, a, b), c, d, load<u32>(from, 8), 0x242070db, 17);
      b = step(f(c, d, a), b, c, load<u32>(from, 12), 0xc1bdceee, 22);
      a = step(f(b, c, d), a, b, load<u32>(from, 16), 0xf57c0faf, 7);
      d = step(f(a, b, c), d, a, load<u32>(from, 20), 0x4787c62a, 12);
      c = step(f(d, a, b), c, d, load<u32>(from, 24), 0xa8304613, 17);
      b = step(f(c, d, a), b, c, load<u32>(from, 28), 0xfd469501, 22);
      a = step(f(b, c, d), a, b, load<u32>(from, 32), 0x698098d8, 7);
      d = step(f(a, b, c), d, a, load<u32>(from, 36), 0x8b44f7af, 12);
      c = step(f(d, a, b), c, d, load<u32>(from, 40), 0xffff5bb1, 17);
      b = step(f(c, d, a), b, c, load<u32>(from, 44), 0x895cd7be, 22);
      a = step(f(b, c, d), a, b, load<u32>(from, 48), 0x6b901122, 7);
      d = step(f(a, b, c), d, a, load<u32>(from, 52), 0xfd987193, 12);
      c = step(f(d, a, b), c, d, load<u32>(from, 56), 0xa679438e, 17);
      b = step(f(c, d, a), b, c, load<u32>(from, 60), 0x49b40821, 22);

      a = step(g(b, c, d), a, b, load<u32>(from, 4), 0xf61e2562, 5);
      d = step(g(a, b, c), d, a, load<u32>(from, 24), 0xc040b340, 9);
      c = step(g(d, a, b), c, d, load<u32>(from, 44), 0x265e5a51, 14);
      b = step(g(c, d, a), b, c, load<u32>(from, 0), 0xe9b6c7aa, 20);
      a = step(g(b, c, d), a, b, load<u32>(from, 20), 0xd62f105d, 5);
      d = step(g(a, b, c), d, a, load<u32>(from, 40), 0x02441453, 9);
      c = step(g(d, a, b), c, d, load<u32>(from, 60), 0xd8a1e681, 14);
      b = step(g(c, d, a), b, c, load<u32>(from, 16), 0xe7d3fbc8, 20);
      a = step(g(b, c, d), a, b, load<u32>(from, 36), 0x21e1cde6, 5);
      d = step(g(a, b, c), d, a, load<u32>(from, 56), 0xc33707d6, 9);
      c = step(g(d, a, b), c, d, load<u32>(from, 12), 0xf4d50d87, 14);
      b = step(g(c, d, a), b, c, load<u32>(from, 32), 0x455a14ed, 20);
      a = step(g(b, c, d), a, b, load<u32>(from, 52), 0xa9e3e905, 5);
      d = step(g(a, b, c), d, a, load<u32>(from, 8), 0xfcefa3f8, 9);
      c = step(g(d, a, b), c, d, load<u32>(from, 28), 0x676f02d9, 14);
      b = step(g(c, d, a), b, c, load<u32>(from, 48), 0x8d2a4c8a, 20);

      a = step(h(b, c, d), a, b, load<u32>(from, 20), 0xfffa3942, 4);
      d = step(h(a, b, c), d, a, load<u32>(from, 32), 0x8771f681, 11);
      c = step(h(d, a, b), c, d, load<u32>(from, 44), 0x6d9d6122, 16);
      b = step(h(c, d, a), b, c, load<u32>(from, 56), 0xfde5380c, 23);
      a = step(h(b, c, d), a, b, load<u32>(from, 4), 0xa4beea44, 4);
      d = step(h(a, b, c), d, a, load<u32>(from, 16), 0x4bdecfa9, 11);
      c = step(h(d, a, b), c, d, load<u32>(from, 28), 0xf6bb4b60, 16);
      b = step(h(c, d, a), b, c, load<u32>(from, 40), 0xbebfbc70, 23);
      a = step(h(b, c, d), a, b, load<u32>(from, 52), 0x289b7ec6, 4);
      d = step(h(a, b, c), d, a, load<u32>(from, 0), 0xeaa127fa, 11);
      c = step(h(d, a, b), c, d, load<u32>(from, 12), 0xd4ef3085, 16);
      b = step(h(c, d, a), b, c, load<u32>(from, 24), 0x04881d05, 23);
      a = step(h(b, c, d), a, b, load<u32>(from, 36), 0xd9d4d039, 4);
      d = step(h(a, b, c), d, a, load<u32>(from, 48), 0xe6db99e5, 11);
      c = step(h(d, a, b), c, d, load<u32>(from, 60), 0x1fa27cf8, 16);
      b = step(h(c, d, a), b, c, load<u32>(from, 8), 0xc4ac5665, 23);

      a = step(i(b, c, d), a, b, load<u32>(from, 0), 0xf4292244, 6);
      d = step(i(a, b, c), d, a, load<u32>(from, 28), 0x432aff97, 10);
      c = step(i(d, a, b), c, d, load<u32>(from, 56), 0xab9423a7, 15);
      b = step(i(c, d, a), b, c, load<u32>(from, 20), 0xfc93a039, 21);
      a = step(i(b, c, d), a, b, load<u32>(from, 48), 0x655b59c3, 6);
      d = step(i(a, b, c), d, a, load<u32>(from, 12), 0x8f0ccc92, 10);
      c = step(i(d, a, b), c, d, load<u32>(from, 40), 0xffeff47d, 15);
      b = step(i(c, d, a), b, c, load<u32>(from, 4), 0x85845dd1, 21);
      a = step(i(b, c, d), a, b, load<u32>(from, 32), 0x6fa87e4f, 6);
      d = step(i(a, b, c), d, a, load<u32>(from, 60), 0xfe2ce6e0, 10);
      c = step(i(d, a, b), c, d, load<u32>(from, 24), 0xa3014314, 15);
      b = step(i(c, d, a), b, c, load<u32>(from, 52), 0x4e0811a1, 21);
      a = step(i(b, c, d), a, b, load<u32>(from, 16), 0xf7537e82, 6);
      d = step(i(a, b, c), d, a, load<u32>(from, 44), 0xbd3af235, 10);
      c = step(i(d, a, b), c, d, load<u32>(from, 8), 0x2ad7d2bb, 15);
      b = step(i(c, d, a), b, c, load<u32>(from, 36), 0xeb86d391, 21);

      a += a0;
      b += b0;
      c += c0;
      d += d0;
    }
    this.a = a;
    this.b = b;
    this.c = c;
    this.d = d;
  }
}

function step(mixed: u32, a: u32, b: u32, word: u32, constant: u32, turn: u32): u32 {
  return b + rotl(a + word + constant + mixed, turn);
}

function f(b: u32, c: u32, d: u32): u32 {
  return ((c ^ d) & b) ^ d;
}

function g(b: u32, c: u32, d: u32): u32 {
  return (b & d) + (c & ~d);
}

function h(b: u32, c: u32, d: u32): u32 {
  return b ^ c ^ d;
}

function i(b: u32, c: u32, d: u32): u32 {
  return c ^ (b | ~d);
}
