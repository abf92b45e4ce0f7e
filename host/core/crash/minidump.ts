/*
 * Turns a crash dump into one flat summary. parseMinidump checks the header, then summarize finds
 * the streams by their type and merges what the readers of exception, module and annotations
 * return. The exception stream is required, while the module list and the crash reporter's stream
 * add facts when present. All of them read through one DumpBytes, whose errors end in a single
 * catch, so callers get a summary or null.
 */
import { readFile } from "node:fs/promises";
import { type Annotations, readAnnotations } from "./annotations.ts";
import { crashReason } from "./crash-reasons.ts";
import { DumpBytes } from "./dump-bytes.ts";
import { type ExceptionDetails, readExceptionDetails } from "./exception-details.ts";
import { type FaultingModule, findFaultingModule } from "./faulting-module.ts";

/** What crashed, and why, as far as a dump tells without symbols. */
export interface NativeCrashSummary extends ExceptionDetails, FaultingModule {
  /**
   * The raw number, kept even when it has no known name.
   */
  exceptionCode: number;
  crashReason?: string;
  /** The kind of process; the main one is "browser". */
  ptype?: string;
  annotations?: Annotations;
}

const signature = 0x504d444d;
const streamTypes = { modules: 4, exception: 6, crashReporter: 0x43500001 };
/**
 * Reaches to the end of the context's position, a 4-byte number at offset 164.
 */
const exceptionStreamSize = 168;

/** Where the thread context keeps the instruction pointer. */
const instructionPointerOffsets: Record<string, number> = { x64: 248, arm64: 264 };

/** Returns null for a file that is no dump of a crash. */
export async function readMinidumpFile(path: string): Promise<NativeCrashSummary | null> {
  // A file that cannot be read gives null, just as one that is no dump.
  const bytes = await readFile(path).catch(() => null);
  return bytes && parseMinidump(bytes);
}

/** Dumps are read on the machine that wrote them, so its platform decides what they mean. */
export function parseMinidump(
  file: Buffer,
  platform: NodeJS.Platform = process.platform,
  architecture: string = process.arch,
): NativeCrashSummary | null {
  try {
    const bytes = new DumpBytes(file);
    if (bytes.length < 32 || bytes.u32(0) !== signature) return null;
    return summarize(bytes, platform, architecture);
  } catch {
    return null;
  }
}

function summarize(
  bytes: DumpBytes,
  platform: NodeJS.Platform,
  architecture: string,
): NativeCrashSummary | null {
  const streams = readStreams(bytes);
  const exception = streams.get(streamTypes.exception);
  if (!exception || exception.size < exceptionStreamSize) return null;
  // Called for its exception alone: a stream that claims enough bytes but runs past the end of the
  // file stops here.
  bytes.slice(exception.at, exceptionStreamSize);
  const reporter = streams.get(streamTypes.crashReporter);
  // The mask takes bytes 56 to 63 of the stream. A shorter stream gives 0n, which leaves addresses
  // as they are.
  const mask = reporter && reporter.size >= 64 ? bytes.u64(reporter.at + 56) : 0n;
  const unmask = (address: bigint) => unmasked(address, mask);

  const exceptionCode = bytes.u32(exception.at + 8);
  const reason = crashReason(exceptionCode, platform);
  const modules = streams.get(streamTypes.modules);
  const pointer = instructionPointer(bytes, exception.at, architecture);
  const annotations = reporter ? readAnnotations(bytes, reporter.at) : {};
  // Spreading undefined or false adds nothing, so missing facts leave no key behind.
  return {
    exceptionCode,
    ...(reason && { crashReason: reason }),
    ...readExceptionDetails(bytes, exception.at, platform, unmask),
    ...(modules && pointer !== 0n && findFaultingModule(bytes, modules.at, unmask(pointer))),
    ...(annotations.ptype !== undefined && { ptype: annotations.ptype }),
    ...(Object.keys(annotations).length > 0 && { annotations }),
  };
}

function readStreams(bytes: DumpBytes): Map<number, { at: number; size: number }> {
  const streams = new Map<number, { at: number; size: number }>();
  const count = bytes.u32(8);
  const directory = bytes.u32(12);
  for (let index = 0; index < count; index++) {
    const entry = directory + index * 12;
    // A damaged count may run to billions; the end of the file bounds the loop.
    if (entry + 12 > bytes.length) break;
    // If a type occurs twice, the later entry replaces the earlier one.
    streams.set(bytes.u32(entry), { size: bytes.u32(entry + 4), at: bytes.u32(entry + 8) });
  }
  return streams;
}

function instructionPointer(bytes: DumpBytes, exceptionAt: number, architecture: string): bigint {
  const offset = instructionPointerOffsets[architecture];
  const at = bytes.u32(exceptionAt + 164) + (offset ?? 0);
  // 0n stands for an unknown pointer. It skips the search for a module but keeps the rest of the
  // summary.
  return offset === undefined || at + 8 > bytes.length ? 0n : bytes.u64(at);
}

/** Some processors keep marks in the upper bits of an address. */
function unmasked(address: bigint, mask: bigint): bigint {
  if (mask === 0n) return address;
  // Bit 55 lies below the marks and tells which half of the address space is meant. Upper
  // addresses get ones in place of the marks, lower ones get zeros.
  const isUpperHalf = (address >> 55n) & 1n;
  return isUpperHalf ? address | mask : address & BigInt.asUintN(64, ~mask);
}
