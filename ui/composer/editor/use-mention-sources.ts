import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { anyCase } from "#bridge/shared/any-case.ts";
import { useMediaLibrary } from "#ui/base/data/use-media-library.ts";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { skillSlug } from "#bridge/shared/skill-slug.ts";
import { useSkills } from "#ui/base/data/use-skills.ts";
import { useApp, useApps } from "#ui/base/data/use-apps.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import type { MentionNames, MentionTarget } from "./mention-encoding.ts";

/** One entry of a mention menu. */
export type MentionItem = MentionTarget | { type: "skill" | "shortcut" | "history"; value: string };

/** What "@" and "/" offer. Skills are read from disk, so only once they are wanted. */
export function useMentionSources({ wantsSkills }: { wantsSkills: boolean }) {
  const appId = useAtomValue(selectedAppIdAtom);
  const { app } = useApp(appId);
  const { apps } = useApps();
  const { prompts } = usePrompts();
  const { skills } = useSkills({ enabled: wantsSkills });
  const { mediaApps } = useMediaLibrary({ enabled: appId !== null });

  const targets = useMemo((): MentionTarget[] => {
    const media = mediaApps.find((entry) => entry.appId === appId)?.files ?? [];
    // The model reads no files of a chat project that is mentioned.
    const codingApps = apps.filter(({ type }) => type === "app");
    return [
      ...media.map(({ fileName }) => ({ type: "media", value: fileName }) as const),
      ...codingApps.map(({ name }) => ({ type: "app", value: name }) as const),
      ...prompts.map(({ id, title }) => ({ type: "prompt", value: title, id }) as const),
      ...(app?.files ?? []).map((path) => ({ type: "file", value: path }) as const),
    ];
  }, [mediaApps, appId, apps, prompts, app?.files]);

  const shortcuts = useMemo((): MentionItem[] => {
    const commands = prompts.flatMap(({ slug }) => slug || []);
    // Where a prompt has the command of a skill, the host sends the prompt.
    const callable = skills
      .map(({ name }) => skillSlug(name))
      .filter((slug) => slug !== "" && !commands.includes(slug));
    return [
      ...callable.map((value) => ({ type: "skill", value }) as const),
      ...commands.map((value) => ({ type: "shortcut", value }) as const),
    ];
  }, [skills, prompts]);

  const names = useMemo(
    (): MentionNames => ({
      promptTitles: new Map(prompts.map(({ id, title }) => [id, title])),
      appNames: apps.map(({ name }) => name),
    }),
    [prompts, apps],
  );

  return { targets, shortcuts, names, currentAppName: app?.name };
}

const maxEntries = 10;

/** The first entries that contain the query, in any letter case. */
export function matchingItems(
  items: readonly MentionItem[],
  query: string,
  isOffered: (item: MentionItem) => boolean = () => true,
): MentionItem[] {
  const wanted = anyCase(query);
  const found: MentionItem[] = [];
  for (const item of items) {
    if (anyCase(item.value).includes(wanted) && isOffered(item)) found.push(item);
    if (found.length === maxEntries) break;
  }
  return found;
}
