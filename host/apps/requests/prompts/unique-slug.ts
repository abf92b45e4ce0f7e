/*
 * Hands a change to the shared uniqueness helper, with the column and message for slugs.
 */
import { withUniqueValue } from "../../unique-value.ts";

export function withUniqueSlug<T>(change: () => T): T {
  return withUniqueValue("prompts.slug", "A prompt with that slug already exists", change);
}
