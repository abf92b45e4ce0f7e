import { gitListLocalBranches } from "./branches.ts";
import { readGitPlain } from "./run.ts";

/** The sizes of these blobs, without those that the repository lacks. */
export async function gitReadBlobSizes(
  path: string,
  blobs: readonly string[],
): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  for (const line of (await catFile(path, "--batch-check", blobs)).toString().split("\n")) {
    const [blob = "", type, size] = line.split(" ");
    if (type === "blob") sizes.set(blob, Number(size));
  }
  return sizes;
}

/** Reads blobs of these sizes in one run of git, which can return half a gigabyte. */
export async function gitReadSizedBlobs(
  path: string,
  sizes: ReadonlyMap<string, number>,
): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  const output = await catFile(path, "--batch", [...sizes.keys()]);
  let end = -1;
  for (const [blob, size] of sizes) {
    // Each content stands between a header line and a line break.
    const start = output.indexOf("\n", end + 1) + 1;
    end = start + size;
    contents.set(blob, output.subarray(start, end));
  }
  return contents;
}

/**
 * Reads many blobs in two runs of git. A blob over `maxBytes` is null and never read;
 * one that the repository lacks is left out.
 */
export async function gitReadBlobs({
  path,
  blobs,
  maxBytes,
}: {
  path: string;
  blobs: readonly string[];
  maxBytes: number;
}): Promise<Map<string, Buffer | null>> {
  const sizes = [...(await gitReadBlobSizes(path, blobs))];
  const tooLarge = sizes.filter(([, size]) => size > maxBytes);
  const others = new Map(sizes.filter(([, size]) => size <= maxBytes));
  return new Map<string, Buffer | null>([
    ...tooLarge.map(([blob]) => [blob, null] as const),
    ...(await gitReadSizedBlobs(path, others)),
  ]);
}

/** Which of these files any local branch but this one has in its last commit. */
export async function gitFindOnOtherBranches({
  path,
  branch,
  files,
}: {
  path: string;
  branch: string;
  files: readonly string[];
}): Promise<Set<string>> {
  const others = (await gitListLocalBranches({ path })).filter((other) => other !== branch);
  const places = others.flatMap((other) =>
    files.map((file) => ({ file, name: `refs/heads/${other}:${file}` })),
  );
  const names = places.map(({ name }) => name);
  // A line for each name, in their order.
  const lines = (await catFile(path, "--batch-check", names)).toString().split("\n");
  return new Set(
    places.flatMap(({ file }, index) => (/ blob \d+$/.test(lines[index] ?? "") ? file : [])),
  );
}

async function catFile(path: string, mode: string, blobs: readonly string[]): Promise<Buffer> {
  const stdin = blobs.map((blob) => `${blob}\n`).join("");
  const output = await readGitPlain(["cat-file", mode], path, { stdin, encoding: "latin1" });
  return Buffer.from(output, "latin1");
}
