import { anyCase } from "#bridge/shared/any-case.ts";
import type { PromptRecord } from "#bridge/contracts/prompt.ts";
import type { CustomThemeRecord } from "#bridge/contracts/template.ts";

export type LibraryItem =
  | { type: "theme"; data: CustomThemeRecord }
  | { type: "prompt"; data: PromptRecord };

export const themeItem = (data: CustomThemeRecord): LibraryItem => ({ type: "theme", data });
export const promptItem = (data: PromptRecord): LibraryItem => ({ type: "prompt", data });

/** What a card shows and a search looks at. */
export function textsOf({ type, data }: LibraryItem) {
  return type === "theme"
    ? { title: data.name, description: data.description, body: data.prompt }
    : { title: data.title, description: data.description, body: data.content };
}

/** Newest first. Blanks alone filter nothing, but count as part of any other search. */
export function searchLibraryItems(items: readonly LibraryItem[], search: string): LibraryItem[] {
  const wanted = search.trim() ? anyCase(search) : "";
  return items
    .filter((item) =>
      Object.values(textsOf(item)).some((text) => anyCase(text ?? "").includes(wanted)),
    )
    .toSorted((a, b) => Number(b.data.updatedAt) - Number(a.data.updatedAt));
}
