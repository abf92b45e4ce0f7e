import { z } from "zod";

/** Replaces the text of the streaming message from `offset` on. */
export const streamingPatchSchema = z.object({
  offset: z.int().nonnegative(),
  content: z.string(),
  /** The hash of the text before `offset`: it tells a receiver that its copy has drifted. */
  prefixHash: z.int().nonnegative().optional(),
});
export type StreamingPatch = z.infer<typeof streamingPatchSchema>;

/** A text with its hash, so that a patch that appends costs nothing for the text before it. */
export interface HashedText {
  readonly text: string;
  readonly hash: number;
}

const initialHash = 5381;

/** djb2 in its XOR form, over UTF-16 code units. */
function extendHash(hash: number, text: string): number {
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash, 33) ^ text.charCodeAt(index);
  return hash >>> 0;
}

export function hashText(text: string): HashedText {
  return { text, hash: extendHash(initialHash, text) };
}

function prefixOf(whole: HashedText, length: number): HashedText {
  return length === whole.text.length ? whole : hashText(whole.text.slice(0, length));
}

function append({ text, hash }: HashedText, content: string): HashedText {
  return { text: text + content, hash: extendHash(hash, content) };
}

/** The sender's side: replaces the text from `offset` on, and returns the patch that does so. */
export function replaceTail(
  sent: HashedText,
  offset: number,
  content: string,
): { next: HashedText; patch: StreamingPatch } {
  const prefix = prefixOf(sent, offset);
  const patch = { offset, content, ...(offset > 0 && { prefixHash: prefix.hash }) };
  return { next: append(prefix, content), patch };
}

/** The receiver's side. Returns undefined where its copy is not the text that was patched. */
export function applyPatch(
  copy: HashedText,
  { offset, content, prefixHash }: StreamingPatch,
): HashedText | undefined {
  if (copy.text.length < offset) return undefined;
  const prefix = prefixOf(copy, offset);
  const hasDrifted = offset > 0 && prefixHash !== undefined && prefix.hash !== prefixHash;
  return hasDrifted ? undefined : append(prefix, content);
}
