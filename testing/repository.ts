/*
 * Sets up small git repositories for tests and commits their files, mostly by writing git's own
 * on-disk formats instead of starting git. The configuration that the first repository gets from
 * git is kept for the process and reused for later ones. A first commit goes from file contents to
 * blobs, then trees from the innermost folder outwards, then the commit, the branch and the index.
 * Later commits, and folders with ignore or attribute files, go through git in a shell.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import {
  type BigIntStats,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { deflateSync } from "node:zlib";

let config: string | undefined;

/** Makes a repository whose commits are Ada's. Only the first one of a process takes a run of git. */
export function startRepository(folder: string): void {
  const git = join(folder, ".git");
  if (config === undefined) {
    execFileSync("git", ["init", "--quiet", "-b", "main"], { cwd: folder });
    const own = readFileSync(join(git, "config"), "utf8");
    config = `${own}[user]\n\tname = Ada\n\temail = ada@example.com\n`;
  }
  for (const name of ["hooks", "info", "objects", "refs/heads", "refs/tags"])
    mkdirSync(join(git, name), { recursive: true });
  // The branch file does not exist yet, so the repository has no commit until one is made.
  writeFileSync(join(git, "HEAD"), "ref: refs/heads/main\n");
  writeFileSync(join(git, "config"), config);
  writeFileSync(join(git, "info", "exclude"), "");
}

/** In one shell, which starts a process faster than a test's large worker does. */
const steps =
  'message=$1; shift; git add --all "$@" && git commit --quiet --allow-empty -m "$message" && git rev-parse HEAD';

/** Commits all files of a folder and returns the new commit. */
export function commitAll(folder: string, message: string, ...addOptions: string[]): string {
  const args = ["-c", steps, "sh", message, ...addOptions];
  return execFileSync("sh", args, { cwd: folder, encoding: "utf8" }).trim();
}

/**
 * One file of the commit: the tree needs its path and blob id, the index its stats as well.
 */
interface StagedFile {
  path: string;
  id: string;
  stats: BigIntStats;
}

/**
 * Commits all files of a folder to its new repository, as `commitAll` does, but without git, whose
 * processes took much of a test's time.
 */
export function commitFirst(folder: string, ...addOptions: string[]): string {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll(sep, "/"))
    .filter((path) => !path.startsWith(".git/"));
  // These files change what git adds or how it stores contents, which the code below does not work
  // out, so git itself makes the commit.
  if (paths.some((path) => /(^|\/)\.git(ignore|attributes)$/.test(path)))
    return commitAll(folder, "First", ...addOptions);

  const git = join(folder, ".git");
  const files = paths.map((path) => ({
    path,
    id: writeObject(git, "blob", readFileSync(join(folder, path))),
    stats: statSync(join(folder, path), { bigint: true }),
  }));
  const who = `Ada <ada@example.com> ${Math.floor(Date.now() / 1000)} +0000`;
  // It has no parent line, so it always starts a history.
  const text = `tree ${writeTree(git, files, "")}\nauthor ${who}\ncommitter ${who}\n\nFirst\n`;
  const commit = writeObject(git, "commit", Buffer.from(text));
  writeFileSync(join(git, "refs", "heads", "main"), `${commit}\n`);
  // Without an index, git would report each committed file as staged for deletion.
  writeFileSync(join(git, "index"), formatIndex(files));
  return commit;
}

function writeObject(git: string, type: string, content: Buffer): string {
  const object = Buffer.concat([Buffer.from(`${type} ${content.length}\0`), content]);
  // Git names an object by the hash of its header and content before compression.
  const id = hash("sha1", object);
  const file = join(git, "objects", id.slice(0, 2), id.slice(2));
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, deflateSync(object));
  return id;
}

function writeTree(git: string, files: StagedFile[], folder: string): string {
  // For "src/a.ts" the name is "src" at the top, which is not the whole path, so it becomes a
  // tree. Inside "src/" the name is "a.ts", which completes the path and is a file.
  const byName = Map.groupBy(files, ({ path }) => path.slice(folder.length).split("/", 1)[0]!);
  const entries = Array.from(byName, ([name, inside]) => {
    const [first] = inside;
    return first!.path === folder + name
      ? { name, order: name, mode: "100644", id: first!.id }
      : { name, order: `${name}/`, mode: "40000", id: writeTree(git, inside, `${folder}${name}/`) };
  });
  // Git sorts a folder as if its name ended in a slash: "a.ts" comes before the folder "a", since
  // "." is less than "/".
  const lines = entries
    .toSorted((a, b) => Buffer.compare(Buffer.from(a.order), Buffer.from(b.order)))
    .flatMap(({ mode, name, id }) => [Buffer.from(`${mode} ${name}\0`), Buffer.from(id, "hex")]);
  return writeObject(git, "tree", Buffer.concat(lines));
}

/** With the times of the files, so that git takes them for unchanged. */
function formatIndex(files: StagedFile[]): Buffer {
  const header = Buffer.from("DIRC\0\0\0\x02\0\0\0\0");
  header.writeUInt32BE(files.length, 8);
  const entries = files
    .map((file) => ({ ...file, name: Buffer.from(file.path) }))
    .toSorted((a, b) => Buffer.compare(a.name, b.name))
    .map(({ name, id, stats }) => {
      // Entries are padded with zeros to a multiple of 8, with at least one after the name: 9
      // bytes of name give 72, 10 give 80.
      const entry = Buffer.alloc(Math.ceil((62 + name.length + 1) / 8) * 8);
      const second = 1_000_000_000n;
      const { ctimeNs, mtimeNs, dev, ino, uid, gid, size } = stats;
      const fields = [ctimeNs / second, ctimeNs % second, mtimeNs / second, mtimeNs % second];
      // Ten fields of 4 bytes fill the first 40. Only the low 32 bits are kept, as a larger inode
      // number would make the write throw.
      for (const [place, value] of [...fields, dev, ino, 0o100644n, uid, gid, size].entries())
        entry.writeUInt32BE(Number(BigInt.asUintN(32, value)), place * 4);
      entry.write(id, 40, "hex");
      // The name's length has just 12 bits here, so longer ones are noted as 4095.
      entry.writeUInt16BE(Math.min(name.length, 0xfff), 60);
      name.copy(entry, 62);
      return entry;
    });
  const index = Buffer.concat([header, ...entries]);
  return Buffer.concat([index, Buffer.from(hash("sha1", index), "hex")]);
}
