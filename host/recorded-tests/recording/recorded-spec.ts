// The first line of a recorded spec names its draft and the proposal that was approved. So a draft
// is never written twice, also after a crash between the write and the approval.
import { join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import {
  normalizeTestName,
  type RecordedTestDraft,
  recordingNeedsAuth,
} from "#bridge/shared/recorder/records.ts";
import { renderRecordedSpec } from "#bridge/shared/recorder/statements.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  readProjectText,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { truncateUtf8ToBytes } from "#host/chat/tool-results/byte-budget.ts";
import { gitUnstageFile } from "#host/git/working-tree.ts";
import { findFiles, specFolder } from "../specs/paths.ts";
import { stageWrittenFile, type Undo, writeAuthFixture } from "./auth-fixture.ts";

const log = createLogger("test_assertion_handlers");

/**
 * Bytes, not characters: a Thai letter takes three in UTF-8, so about 26 of them fit.
 */
const maxSlugBytes = 80;
const maxNameAttempts = 100;

/** JSON keeps these two, but they would end the comment and turn the rest of the id into code. */
const quoteInComment = (id: string) =>
  JSON.stringify(id).replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");

/**
 * Ends with the closing quote of the id, so the marker of "d1" can't match a file of "d12".
 */
const draftMarker = (draftId: string) =>
  `// velkrin-studio-recording-draft-id: ${quoteInComment(draftId)}`;

/**
 * Draft "d1" and proposal "p1" give the draft marker followed by a space and "p1" in quotes.
 * `findRecordedSpec` relies on this exact form.
 */
const recordingDraftMarker = (draftId: string, proposalId: string) =>
  `${draftMarker(draftId)} ${quoteInComment(proposalId)}`;

const recordedTestTitle = (draft: RecordedTestDraft) =>
  normalizeTestName(draft.testName) || "recorded test";

/**
 * "Add to cart!" becomes "add-to-cart-", loses the last dash, and gives
 * `recorded-add-to-cart.spec.ts`; attempt 2 gives `recorded-add-to-cart-2.spec.ts`.
 */
function recordedSpecFileName(title: string, attempt: number): string {
  const words = title
    .toLowerCase()
    // Hindi and Thai write vowels as marks. Those of emoji are none.
    .replaceAll(/(?:[^\p{L}\p{M}\p{N}]|[\uFE0E\uFE0F\u20E3])+/gu, "-");
  // Dashes are trimmed after the cut, which may itself leave one at the end. A title without
  // letters or digits shrinks to nothing and becomes "test".
  const slug = truncateUtf8ToBytes(words, maxSlugBytes).value.replaceAll(/^-|-$/g, "") || "test";
  return `recorded-${slug}${attempt > 1 ? `-${attempt}` : ""}.spec.ts`;
}

interface ApprovedRecording {
  appPath: string;
  draft: RecordedTestDraft;
  proposalId: string;
}

/**
 * Finds the spec already written for this draft, whatever its file name. `isOfProposal` is false
 * when the draft was written for another proposal, so the caller can tell a repeated approval from
 * a conflicting one.
 */
export async function findRecordedSpec({ appPath, draft, proposalId }: ApprovedRecording) {
  for (const specPath of await findFiles(appPath, `${specFolder}/recorded-*.spec.ts`)) {
    const [firstLine = ""] = (await readProjectText(appPath, specPath))?.split("\n", 1) ?? [];
    // Also drops the carriage return that a file with Windows line endings keeps after the split.
    const line = firstLine.trimEnd();
    // The added space lets a line that names the draft alone match too.
    if (`${line} `.startsWith(`${draftMarker(draft.draftId)} `))
      return { specPath, isOfProposal: line === recordingDraftMarker(draft.draftId, proposalId) };
  }
  return undefined;
}

/** Writes and stages the spec, with its sign-in fixture. The caller holds the app's test files. */
export async function writeRecordedSpec(
  { appPath, draft, proposalId }: ApprovedRecording,
  bodyStatements: readonly string[],
): Promise<{ specPath: string; rollBack: Undo }> {
  const testName = recordedTestTitle(draft);
  // Rendered before anything is written, so an error here leaves the project unchanged.
  const spec = renderRecordedSpec({
    testName,
    includeSignIn: recordingNeedsAuth(draft),
    viewport: draft.viewport,
    bodyStatements,
  });
  const content = `${recordingDraftMarker(draft.draftId, proposalId)}\n${spec}`;

  // The fixture goes first; if the spec then can't be written, its undo runs before the error is
  // passed on.
  const restoreFixture = await writeAuthFixture(appPath, draft.authMode);
  const specPath = await writeUnique(appPath, testName, content).catch(async (error: unknown) => {
    await restoreFixture?.();
    throw error;
  });
  await stageWrittenFile(appPath, specPath);

  // The spec has its own `try`, so a failure to remove or unstage it doesn't keep the fixture from
  // being restored.
  async function rollBack(): Promise<void> {
    try {
      await removeProjectEntry(appPath, specPath);
      await gitUnstageFile({ path: appPath, filepath: specPath });
      log.info(`Rolled back ${specPath}: the approval couldn't be persisted`);
    } catch (error) {
      log.error(`Couldn't roll back ${specPath} after a failed approval:`, error);
    }
    await restoreFixture?.();
  }
  return { specPath, rollBack };
}

async function writeUnique(appPath: string, title: string, content: string) {
  for (let attempt = 1; attempt <= maxNameAttempts; attempt++) {
    const specPath = `${specFolder}/${recordedSpecFileName(title, attempt)}`;
    // Different titles can share a slug, as "Add to cart" and "Add to cart!" do, so a taken name
    // leads to the next number.
    if (await findEntry(join(appPath, specPath))) continue;
    await writeProjectFile(appPath, specPath, content, { onlyNew: true });
    return specPath;
  }
  // Reached when the plain name and the numbers 2 to 100 are all taken.
  throw new VelkrinStudioError(
    `There are already ${maxNameAttempts} recorded tests named "${title}". Delete some, or ask for another name.`,
    ErrorKind.Precondition,
  );
}
