/** Slicing by eight: eight bytes take eight independent lookups. */
const tables = makeTables(memory.data(8 * 256 * 2, 16));

/** The CRC-16 of a frame: polynomial 0x8005, initially 0. */
export function crc16(from: usize, to: usize): u32 {
  let sum: u32 = 0;
  for (; from + 8 <= to; from += 8) {
    const low = load<u32>(from) ^ (((sum >> 8) & 0xff) | ((sum & 0xff) << 8));
    const high = load<u32>(from, 4);
    sum =
      entry(7, low & 0xff) ^
      entry(6, (low >> 8) & 0xff) ^
      entry(5, (low >> 16) & 0xff) ^
      entry(4, low >> 24) ^
      entry(3, high & 0xff) ^
      entry(2, (high >> 8) & 0xff) ^
      entry(1, (high >> 16) & 0xff) ^
      entry(0, high >> 24);
  }
  for (; from < to; from++) sum = ((sum << 8) & 0xffff) ^ entry(0, (sum >> 8) ^ load<u8>(from));
  return sum;
}

/** The CRC-8 of a frame header: polynomial 0x07, initially 0. */
export function crc8(from: usize, to: usize): u32 {
  let sum: u32 = 0;
  for (; from < to; from++) {
    sum ^= load<u8>(from);
    for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x80 ? 0x07 : 0)) & 0xff;
  }
  return sum;
}

/** The contribution of `byte` to the checksum when `table` more bytes follow it. */
function entry(table: u32, byte: u32): u32 {
  return load<u16>(tables + (table << 9) + (byte << 1));
}

function makeTables(at: usize): usize {
  for (let byte: u32 = 0; byte < 256; byte++) {
    let sum = byte << 8;
    for (let table: u32 = 0; table < 8; table++) {
      for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x8000 ? 0x8005 : 0)) & 0xffff;
      store<u16>(at + (table << 9) + (byte << 1), <u16>sum);
    }
  }
  return at;
}
