/// <reference lib="dom" />
import { modifierBits } from "#bridge/shared/embedded-view.ts";

const modifierKeys = Object.keys(modifierBits) as (keyof typeof modifierBits)[];

/**
 * Each key of the table is also an event property; the bits of those set are combined, 0 for none.
 */
export function modifiersOf(event: MouseEvent | KeyboardEvent): number {
  return modifierKeys.reduce((bits, key) => (event[key] ? bits | modifierBits[key] : bits), 0);
}
