const longestText = 2_048;

/** The bytes of a dump file. Every read fails outside of them, whatever offsets the file holds. */
export class DumpBytes {
  readonly #bytes: Buffer;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  get length(): number {
    return this.#bytes.length;
  }

  u16(at: number): number {
    return this.#bytes.readUInt16LE(at);
  }

  u32(at: number): number {
    return this.#bytes.readUInt32LE(at);
  }

  u64(at: number): bigint {
    return this.#bytes.readBigUInt64LE(at);
  }

  slice(at: number, length: number): Buffer {
    if (at + length > this.length) throw new RangeError("Beyond the end of the dump");
    return this.#bytes.subarray(at, at + length);
  }

  /** A text with its length before it; empty when there is none or it is outside. */
  utf8(at: number): string {
    if (at === 0 || at + 4 > this.length) return "";
    const length = this.u32(at);
    if (at + 4 + length > this.length) return "";
    return this.slice(at + 4, Math.min(length, longestText)).toString("utf8");
  }

  utf16(at: number): string {
    return this.slice(at + 4, this.u32(at)).toString("utf16le");
  }

  /** Reads the items of a list that begins with their number; stops where the file ends. */
  list<T>(at: number, itemSize: number, read: (at: number) => T, most = Infinity): T[] {
    const items: T[] = [];
    const count = Math.min(this.u32(at), most);
    for (let index = 0; index < count; index++) {
      const start = at + 4 + index * itemSize;
      if (start + itemSize > this.length) break;
      items.push(read(start));
    }
    return items;
  }
}
