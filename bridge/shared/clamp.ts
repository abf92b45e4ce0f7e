/**
 * Limits a value to a range; max wins if the bounds cross.
 */
export function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max);
}
