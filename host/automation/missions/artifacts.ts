/*
 * Finds what a mission's workers have written into its artifacts folder, and reads one such file
 * as text. Both entry points derive the folder from project path and slug at each call, so no
 * state is kept between them. A listing gives the relative paths that a later read takes, and the
 * read yields null content where no text can be had.
 */
import { readdir, stat } from "node:fs/promises";
import { basename, extname, join, relative } from "node:path";
import type { MissionArtifact } from "#bridge/contracts/mission.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { missionArtifactsFolder } from "#host/agent/missions/paths.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";
import { readOfficeText } from "#host/office/documents/parsing/parse-office-file.ts";

/**
 * Tested on the bare name, and only the last ending is anchored: "Summary-v2.txt" and "notes.md"
 * match, while "data.csv" in a folder "reports" does not.
 */
const reportName = /report|certification|handover|proposal|summary|\.md$/i;

/** Newest first. */
export async function listMissionArtifacts(
  projectPath: string,
  slug: string,
): Promise<MissionArtifact[]> {
  const folder = join(projectPath, missionArtifactsFolder(slug));
  const artifacts: MissionArtifact[] = [];
  for await (const fullPath of walkFiles(folder)) {
    // A worker may remove a file at any time.
    const file = await stat(fullPath).catch(() => null);
    if (!file) continue;
    const names = namesOf(fullPath);
    artifacts.push({
      ...names,
      relativePath: relative(folder, fullPath),
      size: file.size,
      updatedAt: file.mtime.toISOString(),
      isReport: reportName.test(names.name),
    });
  }
  return artifacts.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt));
}

export async function readMissionArtifact(projectPath: string, slug: string, relativePath: string) {
  const folder = join(projectPath, missionArtifactsFolder(slug));
  // A failed read and an absent file both end as NotFound. An empty file is still a Buffer, thus
  // truthy, and comes back with size 0.
  const bytes = await readProjectFile(folder, relativePath).catch(() => null);
  if (!bytes) throw new VelkrinStudioError("Artifact not found", ErrorKind.NotFound);
  const names = namesOf(join(folder, relativePath));
  return { ...names, size: bytes.length, content: await readText(names.name, bytes) };
}

/** The user reads there what his mission has written, which often is a Word document. */
async function readText(name: string, bytes: Buffer): Promise<string | null> {
  const kind = officeKindOf(name);
  if (!kind) return decodeText(bytes)?.text ?? null;
  return readOfficeText(kind, bytes).catch(() => null);
}

function namesOf(fullPath: string) {
  return { fullPath, name: basename(fullPath), extension: extname(fullPath).toLowerCase() };
}

async function* walkFiles(folder: string): AsyncGenerator<string> {
  // A folder that cannot be read, or does not exist yet, counts as empty. Symbolic links are
  // neither directory nor file here, so the walk skips them and cannot loop.
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    if (entry.isDirectory()) yield* walkFiles(join(folder, entry.name));
    else if (entry.isFile()) yield join(folder, entry.name);
  }
}
