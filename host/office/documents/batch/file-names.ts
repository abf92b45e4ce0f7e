import { isReservedDeviceName, truncateFileName } from "#bridge/shared/app-names.ts";
import type { OfficeKind } from "../codec/index.ts";

function cleanName(name: string): string {
  return name
    .trim()
    .replaceAll(/[\\/]/g, "-")
    .replace(/^\.+/, "")
    .replaceAll(/[<>:"|?*]/g, "")
    .replaceAll(/\s+/g, " ")
    .trim();
}

/** Returns a function that gives the record at a position (from 1) a name that no other has. */
export function createBatchFileNamer(kind: OfficeKind, recordCount: number, prefix = "") {
  const digits = Math.max(3, String(recordCount).length);
  const extension = `.${kind}`;
  /** For each name in use, the number to try for its next namesake. */
  const nextNumbers = new Map<string, number>();
  /** To many disks "Ann" and "ann" are one name, so the second file would replace the first. */
  const keyOf = (name: string) => name.normalize().toLowerCase();

  return (wished: string | undefined, position: number): string => {
    const automatic = `${prefix.trim() || "document"}-${String(position).padStart(digits, "0")}`;
    const cleaned = cleanName(wished ?? "") || cleanName(automatic);
    const hasExtension = cleaned.toLowerCase().endsWith(extension);
    const end = hasExtension ? cleaned.slice(-extension.length) : extension;
    const stem = truncateFileName(hasExtension ? cleaned.slice(0, -extension.length) : cleaned);
    const first = (isReservedDeviceName(stem) ? `_${stem}` : stem.trim()) + end;
    let name = first;
    let number = nextNumbers.get(keyOf(first)) ?? 2;
    while (nextNumbers.has(keyOf(name))) name = first.replace(/\.[^.]+$/, `-${number++}$&`);
    nextNumbers.set(keyOf(name), 2).set(keyOf(first), number);
    return name;
  };
}
