/*
 * Installs the packages that an answer's dependency tag names, and writes the output back into the
 * stored message. `installDependencies` wraps `applyAddDependencyTag` in a recorded change of the
 * whole project, and turns a failure into lines of the report. The message is read and rewritten
 * after the installation has succeeded, so a failed one leaves the tag as it was.
 */
import { eq } from "drizzle-orm";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { parseTagAttributes, readPackages } from "#bridge/shared/response-tags/parser.ts";
import { installation, recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import { db, messages } from "#host/core/database/index.ts";
import {
  executeAddDependency,
  installOperation,
  type InstallResult,
} from "#host/runner/dependencies/add-dependency.ts";
import { ExecuteAddDependencyError } from "#host/runner/dependencies/install-error.ts";
import type { ApplyReport } from "./report.ts";

interface TagInstall {
  packages: string[];
  messageId: number;
  appId: number;
}

/**
 * `matchAll` and `replaceAll` both throw without the `g` flag. The body may not contain `<`, so
 * one match cannot run on into the next tag.
 */
const dependencyTag =
  /<velkrin-studio-add-dependency\s([^>]*)>[^<]*<\/velkrin-studio-add-dependency>/g;

const packagesOf = (attributeText: string) => readPackages(parseTagAttributes(attributeText));

export function hasDependencyTag(content: string, packages: string[]): boolean {
  // The order counts: a tag with "a b" does not match the packages b, a.
  return [...content.matchAll(dependencyTag)].some(
    ([, attributes = ""]) => packagesOf(attributes).join(" ") === packages.join(" "),
  );
}

/** Installs the packages, and stores the output in each of the message's tags that it has done. */
export async function applyAddDependencyTag({
  packages,
  messageId,
  appId,
}: TagInstall): Promise<InstallResult> {
  const result = await workInFolder(appId, installOperation, (appPath) =>
    executeAddDependency({ packages, appPath }),
  );
  // Read only now: it took minutes, and another installation of this answer may have stored its output.
  const isMessage = eq(messages.id, messageId);
  const stored = db.select({ content: messages.content }).from(messages).where(isMessage).get();
  // The replacement is a function, so a `$` in the output is not taken for a pattern. No `await`
  // stands between the read and the update, so no other installation in this process can write in
  // between.
  const content = (stored?.content ?? "").replaceAll(dependencyTag, (tag, attributes: string) => {
    const own = packagesOf(attributes);
    // With a and b installed, the tags "a" and "b a" get the output, while "a c" stays as it is. A
    // tag that names no package passes as well.
    return own.every((name) => packages.includes(name))
      ? formatResponseTag("add-dependency", { packages: own.join(" ") }, result.installResults)
      : tag;
  });
  db.update(messages).set({ content }).where(isMessage).run();
  return result;
}

/** Returns the specs that are installed afterwards; a failure goes into the report. */
export async function installDependencies(
  { requestId, ...install }: TagInstall & { requestId: string },
  report: ApplyReport,
): Promise<string[]> {
  const { packages } = install;
  if (packages.length === 0) return [];
  try {
    const { warningMessages } = await workInFolder(
      install.appId,
      installOperation,
      async (folder) => {
        const apply = () => applyAddDependencyTag(install);
        return (
          await recordChange(
            { folder, record: requestId, command: installation },
            wholeProject,
            apply,
          )
        ).result;
      },
    );
    for (const warning of warningMessages) report.warningMessages.add(warning);
    return packages;
  } catch (error) {
    const failed = `Failed to add dependencies: ${packages.join(", ")}`;
    // An error of another kind does not tell which packages were done, so none is returned.
    if (!(error instanceof ExecuteAddDependencyError)) {
      report.add("error", failed, error);
      return [];
    }
    // If a was done and b failed, the report names a as partially installed, and a is returned.
    const { completedPackages, displaySummary, displayDetails } = error;
    const outcome =
      completedPackages.length > 0
        ? `Partially installed or updated dependencies: ${completedPackages.join(", ")}`
        : failed;
    report.add("error", `${outcome}. ${displaySummary}`, displayDetails);
    for (const warning of error.warningMessages) report.warningMessages.add(warning);
    return completedPackages;
  }
}
