/*
 * Times how a long canned answer is applied to an app, beside plain file writes and two git
 * commands with the same contents. Each run gets a new repository in one temporary folder, which
 * also holds the database. The two `prepare` functions do the set-up at once and return the part
 * to be timed, so that set-up stays out of the figures.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { processFullResponseActions } from "../host/chat/applier/apply-response.ts";
import { parseWriteTags } from "../host/chat/response-tags/parsers.ts";
import { findCannedResponse } from "../host/chat/stream/canned/responses.ts";
import { addAnswer } from "../host/chat/test-support/answers.ts";
import { apps, chats, closeDatabase, db, initializeDatabase } from "../host/core/database/index.ts";
import { setShellUserData } from "../host/core/folders.ts";
import { type Figure, longestWait, median, timed } from "./measure.ts";

const response = findCannedResponse("[velkrin-studio-qa=stress-many-writes-small]") ?? "";

/** An answer with thousands of write tags becomes files and a commit. */
export async function benchmarkApplier(): Promise<Figure[]> {
  const root = mkdtempSync(join(tmpdir(), "morvint-bench-"));
  setShellUserData(root);
  initializeDatabase(join(root, "morvint.db"));
  try {
    const ours: number[] = [];
    const bare: number[] = [];
    for (let run = 0; run < 5; run++) {
      // `prepareApply(root)` is evaluated before `timed` starts its clock. The two sides
      // alternate, so that a slow spell of the machine meets both, and the median of five drops
      // single outliers.
      ours.push(await timed(prepareApply(root)));
      bare.push(await timed(prepareBareWrites(root)));
    }
    return [
      {
        what: "apply 5,000 writes | write, git add, git commit",
        ours: median(ours),
        bare: median(bare),
        unit: "ms",
        aim: 2,
      },
      {
        what: "  longest wait of others meanwhile",
        ours: await longestWait(prepareApply(root)),
        unit: "ms",
      },
    ];
  } finally {
    // The database lies in this folder, and Windows does not delete a file that is still open.
    closeDatabase();
    rmSync(root, { recursive: true, force: true, maxRetries: 10 });
  }
}

function prepareApply(root: string): () => Promise<void> {
  const { folder } = addRepository(root);
  const app = db.insert(apps).values({ name: folder, path: folder }).returning().get();
  const chat = db.insert(chats).values({ appId: app.id }).returning().get();
  const { messageId } = addAnswer(chat.id, response);
  return async () => {
    const result = await processFullResponseActions(response, chat.id, {
      messageId,
    });
    // A failure comes back as a result, not as an exception, and would otherwise count as a very
    // quick run.
    if (!result.updatedFiles) throw new Error(`Nothing was applied: ${result.error}`);
  };
}

/**
 * The answer is parsed here, outside the timed part. The returned function works once: a second
 * commit would find no changes, and git would exit with an error.
 */
function prepareBareWrites(root: string): () => void {
  const { folder, git } = addRepository(root);
  const files = parseWriteTags(response);
  return () => {
    mkdirSync(join(folder, "src", "stress"), { recursive: true });
    for (const { path, content } of files) writeFileSync(join(folder, path), content);
    git("add", ".");
    git("commit", "--quiet", "-m", "Stress");
  };
}

function addRepository(root: string) {
  const folder = mkdtempSync(join(root, "app-"));
  const author = ["-c", "user.name=Ada", "-c", "user.email=ada@example.com"];
  // Ours outlast a power cut, so git has to write as safely.
  const safely = ["-c", "core.fsync=committed,reference", "-c", "core.fsyncMethod=batch"];
  // Author and safety settings go with each call, so that the commits do not depend on the git
  // settings of whoever runs this.
  const git = (...args: string[]) =>
    execFileSync("git", [...author, ...safely, ...args], { cwd: folder });
  git("init", "--quiet");
  // Git would pack the new objects in the background, during the next measurement.
  git("config", "maintenance.auto", "false");
  // Gives the repository a HEAD, so that the measured commit is not its first.
  git("commit", "--quiet", "--allow-empty", "-m", "First");
  return { folder, git };
}
