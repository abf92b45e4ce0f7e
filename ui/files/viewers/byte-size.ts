/**
 * Formats byte counts in steps of 1024, up to TB.
 */
const units = ["B", "KB", "MB", "GB", "TB"];

export function formatByteSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return "0 B";
  // For 1536 the logarithm is about 10.58, so the power is 1 and the result 1.5 KB.
  const power = Math.min(Math.floor(Math.log2(bytes) / 10), units.length - 1);
  const value = bytes / 1024 ** power;
  return `${value.toFixed(value >= 10 || power === 0 ? 0 : 1)} ${units[power]}`;
}
