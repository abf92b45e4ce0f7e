import { eq } from "drizzle-orm";
import { db, prompts } from "#host/core/database/index.ts";

/** A "/<slug>" that stands as a word of its own. */
const slashReference = /(?<=^|\s)\/([\p{L}\p{M}\p{N}\-\u200C\u200D]+)(?=\s|$)/gu;

/** Replaces each "@prompt:<id>" by that prompt of the library; unknown ids stay. */
export function inlinePromptReferences(text: string): string {
  return text.replace(
    /@prompt:(\d+)/g,
    (reference, id: string) => contentWhere(eq(prompts.id, Number(id))) ?? reference,
  );
}

/** Replaces each slash reference by the prompt that it names. */
export function expandSlashReferences(text: string): string {
  return text.replace(
    slashReference,
    (reference, slug: string) => contentWhere(eq(prompts.slug, slug)) ?? reference,
  );
}

function contentWhere(condition: ReturnType<typeof eq>): string | undefined {
  const { content, id } = prompts;
  return db.select({ content }).from(prompts).where(condition).orderBy(id).get()?.content;
}
