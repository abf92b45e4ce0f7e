import { type ChangedText, isCode } from "./changed-texts.ts";
import { describeHiddenPage, describeUnloadedApp } from "./hidden-pages.ts";
import { describeLostEntries } from "./lost-entries.ts";
import { describeUnbuilt } from "./unbuilt-files.ts";

const checks = [describeLostEntries, describeUnloadedApp, describeHiddenPage, describeUnbuilt];

/**
 * What the user has and would miss, although each change is sound by itself. Only all that an answer has
 * changed tells that, as one change may still have, or already, what the next one replaces.
 *
 * Here is no place for other bugs in a model's code: patterns for them never end, are often wrong, and each
 * question costs the user a request. What models should do, the rules of new apps say.
 */
export async function describeFaults(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string> {
  const code = texts.filter(({ path }) => isCode(path));
  const faults = await Promise.all(checks.map(async (check) => check(folder, code)));
  return faults.filter(Boolean).join("\n");
}
