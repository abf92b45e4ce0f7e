import { type ChangedText, isCode } from "./changed-texts.ts";
import {
  describeLooseNumbers,
  describeSharedIds,
  describeUnseen,
  describeUnstored,
} from "./entry-faults.ts";
import { describeHiddenPage } from "./hidden-pages.ts";
import { describeLostEntries } from "./lost-entries.ts";
import { describeUnbuilt } from "./unbuilt-files.ts";

const checks = [
  describeLostEntries,
  describeUnstored,
  describeUnseen,
  describeSharedIds,
  describeLooseNumbers,
  describeHiddenPage,
  describeUnbuilt,
];

/**
 * What the user would miss, although each change is sound by itself. Only all that an answer has changed
 * tells that, as one change may still have, or already, what the next one replaces.
 */
export async function describeFaults(
  folder: string,
  texts: readonly ChangedText[],
): Promise<string> {
  const code = texts.filter(({ path }) => isCode(path));
  const faults = await Promise.all(checks.map(async (check) => check(folder, code)));
  return faults.filter(Boolean).join("\n");
}
