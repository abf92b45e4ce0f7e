/**
 * Builds small binary dumps in memory, with the given fields in place and zeros elsewhere.
 * `writeDump` sets a header and a directory before the data blocks. References are offsets from
 * the start of the file, so a block has to be put before the one that points to it: texts first,
 * then the lists of them, then what the directory names. `pdbRecord` and `elfRecord` make a
 * `codeView` for the module.
 */
type Notes = [key: string, value: string][];

interface DumpParts {
  code: number;
  flags?: number;
  address?: bigint;
  parameters?: bigint[];
  instructionPointer?: bigint;
  module?: { base: bigint; size: number; name: string; codeView?: Buffer };
  addressMask?: bigint;
  /** What the program noted about itself. */
  annotations?: Notes;
  /** What the crash reporter noted about the process. */
  processAnnotations?: Notes;
}

/** Writes the structures of a minidump that this system reads, as an x64 machine would. */
export function writeDump(parts: DumpParts): Buffer {
  const { parameters = [], module, annotations = [], processAnnotations = [] } = parts;
  const blocks: Buffer[] = [];
  // Blocks begin behind the header of 32 bytes and three directory entries of 12, thus at 68. The
  // context is put first and takes 256, so the next block lies at 324. A fourth stream would need
  // 12 more here, or every offset would be wrong.
  let end = 32 + 3 * 12;
  /** Adds a block to the file and returns where it is. */
  const put = (block: Buffer): number => {
    blocks.push(block);
    end += block.length;
    return end - block.length;
  };
  const putText = (text: string) => put(withLength(Buffer.from(text)));
  const putList = (items: Buffer[]) => put(Buffer.concat([u32(items.length), ...items]));

  const context = put(structure(256, { 248: u64(parts.instructionPointer ?? 0n) }));
  // There is room for 15 parameters: they fill the bytes from 40 to 160, and the offset of the
  // context stands at 164.
  const exception = structure(168, {
    8: u32(parts.code),
    12: u32(parts.flags ?? 0),
    24: u64(parts.address ?? 0n),
    32: u32(parameters.length),
    40: Buffer.concat(parameters.map(u64)),
    164: u32(context),
  });

  const modules = (module ? [module] : []).map(({ base, size, name, codeView }) =>
    structure(108, {
      0: u64(base),
      8: u32(size),
      20: u32(put(withLength(Buffer.from(name, "utf16le")))),
      76: u32(codeView?.length ?? 0),
      80: u32(codeView ? put(codeView) : 0),
    }),
  );

  const objects = annotations.map(([key, value]) =>
    structure(12, { 0: u32(putText(key)), 4: u32(1), 8: u32(putText(value)) }),
  );
  const moduleNotes = put(structure(28, { 24: u32(putList(objects)) }));
  const entries = processAnnotations.map(([key, value]) =>
    structure(8, { 0: u32(putText(key)), 4: u32(putText(value)) }),
  );
  const reporter = structure(64, {
    40: u32(putList(entries)),
    48: u32(putList([structure(12, { 8: u32(moduleNotes) })])),
    56: u64(parts.addressMask ?? 0n),
  });

  const stream = (type: number, size: number, at: number) =>
    structure(12, { 0: u32(type), 4: u32(size), 8: u32(at) });
  const directory = [
    stream(6, 168, put(exception)),
    stream(4, 4 + 108 * modules.length, putList(modules)),
    stream(0x43500001, 64, put(reporter)),
  ];
  const header = structure(32, { 0: u32(0x504d444d), 8: u32(directory.length), 12: u32(32) });
  return Buffer.concat([header, ...directory, ...blocks]);
}

/** The record by which a debugger finds the symbols of a Windows module. */
export function pdbRecord(identifier: Buffer, age: number, file: string): Buffer {
  return Buffer.concat([u32(0x53445352), identifier, u32(age), Buffer.from(`${file}\0`)]);
}

/**
 * The record doesn't note how long the identifier is. That follows from the size in the module's
 * entry, 24 for an identifier of 20 bytes.
 */
export function elfRecord(buildId: Buffer): Buffer {
  return Buffer.concat([u32(0x4270454c), buildId]);
}

function structure(size: number, fields: Record<number, Buffer>): Buffer {
  const bytes = Buffer.alloc(size);
  for (const [offset, value] of Object.entries(fields)) value.copy(bytes, Number(offset));
  return bytes;
}

/**
 * Throws for a negative number, so an exception code such as 0xc0000005 has to be given unsigned.
 */
function u32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

function u64(value: bigint): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(value);
  return bytes;
}

/**
 * Counts bytes, not characters, and leaves out its own four: `ab` in UTF-16 is noted as 4.
 */
function withLength(text: Buffer): Buffer {
  return Buffer.concat([u32(text.length), text]);
}
