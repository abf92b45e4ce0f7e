/*
 * Turns imports, copies and moves into a plan, settles its conflicts and sends the result to the
 * host. Items are built by `transferInto`, compared with the existing paths by `planTransfers`,
 * passed through `resolveConflicts` if destinations are taken, and sent by `runTransfers`, the
 * only step that calls the host. Conflicts are found again by object identity, so a plan's
 * transfers must not be cloned before it is resolved.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { ancestorFolderPaths, joinRelativePath, parentFolderPath } from "../paths.ts";

export interface FileTransfer {
  kind: "import" | "copy" | "move";
  /** A path in the project; for an import, an absolute one anywhere on the disk. */
  from: string;
  to: string;
  overwrite: boolean;
}

export type ConflictChoice = "rename" | "overwrite" | "skip";

export interface TransferPlan {
  transfers: FileTransfer[];
  /** The transfers whose destination exists. */
  conflicts: FileTransfer[];
  /** The files and folders of the project. */
  taken: ReadonlySet<string>;
}

export function transferInto(
  folder: string,
  kind: FileTransfer["kind"],
  from: string,
  name = fileNameOf(from),
): FileTransfer {
  return { kind, from, to: joinRelativePath(folder, name), overwrite: false };
}

export function planTransfers(batch: FileTransfer[], listedPaths: readonly string[]): TransferPlan {
  // Equal paths mean nothing to do, except for an import, whose `from` is not a project path.
  const transfers = batch.filter(({ kind, from, to }) => kind === "import" || from !== to);
  const taken = new Set([...listedPaths, ...ancestorFolderPaths(listedPaths)]);
  return { transfers, conflicts: transfers.filter(({ to }) => taken.has(to)), taken };
}

/** `choices` has one entry for each of the plan's conflicts. */
export function resolveConflicts(plan: TransferPlan, choices: ConflictChoice[]): FileTransfer[] {
  // Destinations of the whole batch count as taken too, so that a new name does not land on that
  // of another transfer.
  const taken = new Set([...plan.taken, ...plan.transfers.map(({ to }) => to)]);
  return plan.transfers.flatMap((transfer) => {
    // For a transfer without a conflict `indexOf` gives -1 and `choice` is undefined; it passes
    // through below with `overwrite` false.
    const choice = choices[plan.conflicts.indexOf(transfer)];
    if (choice === "skip") return [];
    if (choice !== "rename") return { ...transfer, overwrite: choice === "overwrite" };
    const to = uniqueConflictPath(taken, transfer.to);
    // Reserves the name, so that the next rename of an equal one moves on to a higher number.
    taken.add(to);
    return { ...transfer, to };
  });
}

/** Numbers a name before its extension until it is free: "a (2).ts", ".env (2)". */
export function uniqueConflictPath(taken: ReadonlySet<string>, path: string): string {
  const name = fileNameOf(path);
  const dot = name.lastIndexOf(".");
  // A dot in first place belongs to the name: ".env" has no extension. "archive.tar.gz" is split
  // at its last dot and becomes "archive.tar (2).gz".
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  let candidate = path;
  for (let number = 2; taken.has(candidate); number++)
    candidate = joinRelativePath(parentFolderPath(path), `${base} (${number})${extension}`);
  return candidate;
}

type Send = (
  appId: number,
  entries: FileTransfer[],
) => Promise<{ results: { ok: boolean; error?: string }[]; warning?: string }>;

/**
 * The order here is the order of sending, with at most one request per kind.
 */
const requests: [FileTransfer["kind"], Send][] = [
  [
    "import",
    (appId, transfers) =>
      ipcClient.fileManager.importExternalFiles({
        appId,
        entries: transfers.map(({ from, to, overwrite }) => ({
          sourcePath: from,
          destPath: to,
          overwrite,
        })),
      }),
  ],
  ["copy", (appId, entries) => ipcClient.fileManager.copyPaths({ appId, entries })],
  ["move", (appId, entries) => ipcClient.fileManager.movePaths({ appId, entries })],
];

/** Returns the transfers that succeeded, the first failure, and where overwritten files are kept. */
export async function runTransfers(appId: number, transfers: FileTransfer[]) {
  const done: FileTransfer[] = [];
  const warnings: string[] = [];
  let failure: string | undefined;
  // A request that throws ends the loop, and later kinds are not sent. What succeeded before stays
  // in `done`, so the caller still learns of it.
  try {
    for (const [kind, send] of requests) {
      const entries = transfers.filter((transfer) => transfer.kind === kind);
      if (entries.length === 0) continue;
      const { results, warning } = await send(appId, entries);
      if (warning) warnings.push(warning);
      // Results belong to entries by position. An entry without a result counts as failed, and its
      // destination serves as the message if there is no error text.
      for (const [index, entry] of entries.entries()) {
        if (results[index]?.ok) done.push(entry);
        else failure ??= results[index]?.error ?? entry.to;
      }
    }
  } catch (error) {
    failure ??= errorMessage(error);
  }
  return { done, failure, warnings };
}
