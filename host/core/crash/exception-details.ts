/*
 * Reduces the exception record of a dump to the facts that mean something on the given platform.
 * Windows keeps them in the parameters, while the other platforms use the address field of the
 * record. Facts that do not apply are left out of the result, which lets the caller spread it into
 * a summary.
 */
import type { DumpBytes } from "./dump-bytes.ts";

/** What an exception says beyond its code; it depends on the platform. */
export interface ExceptionDetails {
  accessType?: "read" | "write" | "execute";
  /** Only addresses near zero are written out: others would tell nothing without the process. */
  faultAddress?: string;
  inPageErrorStatus?: string;
  oomAllocationSizeBytes?: number;
  fastFailCode?: number;
}

const accessTypes: Record<string, ExceptionDetails["accessType"]> = {
  0: "read",
  1: "write",
  8: "execute",
};
const mostParameters = 15;
const highestWrittenAddress = 0xffffn;

export function readExceptionDetails(
  bytes: DumpBytes,
  at: number,
  platform: NodeJS.Platform,
  unmask: (address: bigint) => bigint,
): ExceptionDetails {
  const code = bytes.u32(at + 8);
  // The count comes from the file and may be damaged. Fifteen parameters of 8 bytes from offset 40
  // end at 160, inside the 168 bytes the caller has checked.
  const count = Math.min(bytes.u32(at + 32), mostParameters);
  const parameters = Array.from({ length: count }, (_, index) => bytes.u64(at + 40 + index * 8));
  // Marks are removed before the comparison, or a marked address near zero would read as
  // "non-null".
  const faultAt = (address: bigint) => ({ faultAddress: addressText(unmask(address)) });
  if (platform === "win32") return windowsDetails(code, parameters, faultAt);
  const address = bytes.u64(at + 24);
  if (platform === "darwin") {
    // Two kinds of bad access carry no address.
    const hasNoAddress = parameters[1] === 13n || parameters[1] === 5n;
    return code === 1 && !hasNoAddress ? faultAt(address) : {};
  }
  // With these flags the kernel could not tell the address.
  const flags = bytes.u32(at + 12);
  // Codes 11 and 7 are SIGSEGV and SIGBUS, the signals about a memory access.
  return (code === 11 || code === 7) && flags !== 128 ? faultAt(address) : {};
}

function windowsDetails(
  code: number,
  [first, second, third]: bigint[],
  faultAt: (address: bigint) => ExceptionDetails,
): ExceptionDetails {
  if (first === undefined) return {};
  if (code === 0xe0000008) return { oomAllocationSizeBytes: Number(first) };
  if (code === 0xc0000409) return { fastFailCode: Number(first) };
  const isInPageError = code === 0xc0000006;
  if ((code !== 0xc0000005 && !isInPageError) || second === undefined) return {};
  // The first parameter is a bigint and the table has text keys: 8n becomes "8" and gives
  // "execute". An unlisted number leaves the field out.
  const accessType = accessTypes[String(first)];
  // Keeps the lower 32 bits of a status widened with its sign: 0xffffffffc000009a becomes
  // 0xc000009a.
  const status = isInPageError && third !== undefined && hex(BigInt.asUintN(32, third));
  return {
    ...(accessType && { accessType }),
    ...faultAt(second),
    ...(status && { inPageErrorStatus: status }),
  };
}

const hex = (value: bigint): string => `0x${value.toString(16)}`;

function addressText(address: bigint): string {
  // The limit is inclusive: 0xffff is written out, 0x10000 is not.
  return address <= highestWrittenAddress ? hex(address) : "non-null";
}
