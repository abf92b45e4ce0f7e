import { z } from "zod";

/**
 * A record that keeps the keys it does not know, so that a file of a newer version loses nothing.
 * Its type lists the known keys only: a misspelt key stays a type error.
 */
export function openRecord<S extends z.ZodRawShape>(shape: S): z.ZodObject<S> {
  return z.looseObject(shape);
}
