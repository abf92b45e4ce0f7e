/*
 * Finds the module whose address range holds the instruction pointer and tells its name, the
 * offset inside it and the identity of its build. The module list gives the range, and offsets in
 * the entry lead to the name and the debug record. Without a match the result is empty; without a
 * usable debug record the name and offset remain.
 */
import type { DumpBytes } from "./dump-bytes.ts";

/** The library or program whose code was running. */
export interface FaultingModule {
  faultingModule?: string;
  faultingOffset?: string;
  faultingDebugFile?: string;
  faultingDebugId?: string;
}

const moduleSize = 108;
const pdbSignature = 0x53445352;
const elfSignature = 0x4270454c;

export function findFaultingModule(
  bytes: DumpBytes,
  modulesAt: number,
  instructionPointer: bigint,
): FaultingModule {
  const modules = bytes.list(modulesAt, moduleSize, (at) => ({
    at,
    base: bytes.u64(at),
    end: bytes.u64(at) + BigInt(bytes.u32(at + 8)),
  }));
  // The end is exclusive: with base 0x5000 and size 0x100, 0x50ff matches and 0x5100 does not.
  const module = modules.find(
    ({ base, end }) => instructionPointer >= base && instructionPointer < end,
  );
  if (!module) return {};
  const name = fileName(bytes.utf16(bytes.u32(module.at + 20)));
  const identity = readCodeViewIdentity(bytes, module.at);
  return {
    faultingModule: name,
    faultingOffset: `0x${(instructionPointer - module.base).toString(16)}`,
    ...(identity && {
      faultingDebugFile: identity.file || name,
      faultingDebugId: identity.id,
    }),
  };
}

/** Names the exact build of a module, by which its symbols are found. */
function readCodeViewIdentity(
  bytes: DumpBytes,
  moduleAt: number,
): { id: string; file: string } | null {
  // A damaged debug record costs the identity alone, not the name and offset already found.
  try {
    const size = bytes.u32(moduleAt + 76);
    const at = bytes.u32(moduleAt + 80);
    const signature = bytes.u32(at);
    // Signature, identifier and age fill 24 bytes; the path after them needs at least one more.
    if (signature === pdbSignature && size >= 25) {
      const [file = ""] = bytes
        .slice(at + 24, size - 24)
        .toString("utf8")
        .split("\0");
      return { id: debugId(bytes.slice(at + 4, 16), bytes.u32(at + 20)), file: fileName(file) };
    }
    if (signature !== elfSignature || size <= 4) return null;
    // A shorter build id is padded with zeros, a longer one is cut to 16 bytes.
    const buildId = Buffer.alloc(16);
    bytes.slice(at + 4, Math.min(size - 4, 16)).copy(buildId);
    // This record holds no file name; the empty text makes the caller use the module's name.
    return { id: debugId(buildId, 0), file: "" };
  } catch {
    return null;
  }
}

/**
 * Reverses the first three fields, stored with their lowest byte first: 00112233 becomes 33221100.
 */
const idOrder = [3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15];

function debugId(identifier: Buffer, age: number): string {
  const ordered = Buffer.from(idOrder.map((index) => identifier[index]!));
  return (ordered.toString("hex") + age.toString(16)).toUpperCase();
}

function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}
