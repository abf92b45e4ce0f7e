import { z } from "zod";

/** Finds an element again after its file has changed. */
export const elementMarkSchema = z.object({
  /** With which it begins, and all of it if an edit may replace its text. */
  code: z.string(),
  /** Which one it is of those that begin so, and how many they are. */
  index: z.number(),
  count: z.number(),
});
export type ElementMark = z.infer<typeof elementMarkSchema>;

/** The line of a file on which a marked element begins; null once the element has changed or gone. */
export function findMarkedLine(text: string, { code, index, count }: ElementMark): number | null {
  const starts: number[] = [];
  for (let at = text.indexOf(code); at >= 0; at = text.indexOf(code, at + 1)) starts.push(at);
  if (starts.length !== count) return null;
  return text.slice(0, starts[index]).split("\n").length;
}
