import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { apps, closeDatabase, db, initializeDatabase } from "../database/index.ts";
import { scrubGitRemoteTokens } from "#host/apps/maintenance/git-remotes.ts";
import { cleanupOldMedia } from "#host/apps/maintenance/old-media.ts";

let root: string;

const attachments = (...names: string[]) =>
  names.map((name) => ({
    logicalName: name,
    originalName: name,
    storedFileName: name,
    mimeType: "image/png",
    sizeBytes: 1,
    createdAt: "",
  }));

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "maintenance-"));
  initializeDatabase(":memory:");
  const names = ["shop", "blog", "gone"];
  db.insert(apps)
    .values(names.map((name) => ({ name, path: join(root, name) })))
    .run();
  for (const name of ["shop", "blog"]) mkdirSync(join(root, name));
});
afterEach(() => {
  closeDatabase();
  rmSync(root, { recursive: true });
});

function write(path: string, { daysOld = 0, text = "x" } = {}): string {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  const time = Date.now() / 1000 - daysOld * 24 * 60 * 60;
  utimesSync(file, time, time);
  return file;
}

test("outputs of scripts go after a month, and what chats and the library show stays", async () => {
  const old = [
    write("shop/.morvint/media/script-output-1.txt", { daysOld: 31 }),
    write("shop/.velkrinStudio/media/script-output-1.txt", { daysOld: 31 }),
  ];
  const kept = [
    write("shop/.morvint/media/script-output-2.txt", { daysOld: 29 }),
    write("shop/.morvint/media/photo.png", { daysOld: 400 }),
    write("shop/.morvint/media/invoice.pdf", { daysOld: 400 }),
    write("shop/public/script-output-1.txt", { daysOld: 31 }),
  ];
  const manifest = write("shop/.morvint/media/attachments-manifest.json", {
    daysOld: 31,
    text: JSON.stringify(attachments("gone.png", "photo.png", "invoice.pdf")),
  });
  await cleanupOldMedia();
  expect(old.filter((file) => existsSync(file))).toEqual([]);
  expect(kept.filter((file) => !existsSync(file))).toEqual([]);
  expect(JSON.parse(readFileSync(manifest, "utf8"))).toEqual(
    attachments("photo.png", "invoice.pdf"),
  );
});

test("no link leads the cleanup out of an app", async () => {
  const outside = write("photos/script-output-1.txt", { daysOld: 31 });
  const text = JSON.stringify(attachments("gone.png"));
  const manifest = write("photos/attachments-manifest.json", { text });
  write("shop/.morvint/media/new.png");
  symlinkSync(outside, join(root, "shop/.morvint/media/script-output-2.txt"));
  mkdirSync(join(root, "blog/.morvint"));
  symlinkSync(join(root, "photos"), join(root, "blog/.morvint/media"));
  mkdirSync(join(root, "photos/media"));
  const linkedParent = write("photos/media/script-output-1.txt", { daysOld: 31 });
  symlinkSync(join(root, "photos"), join(root, "blog/.velkrinStudio"));

  await cleanupOldMedia();
  expect(existsSync(outside) && existsSync(linkedParent)).toBe(true);
  expect(existsSync(join(root, "shop/.morvint/media/script-output-2.txt"))).toBe(true);
  expect(readFileSync(manifest, "utf8")).toBe(text);
});

test("GitHub remotes lose the tokens of older versions, and nothing else changes", async () => {
  const shop = write("shop/.git/config", {
    text: `[remote "origin"]\n\turl = https://me:gho_secret@github.com/me/shop.git\n# café\n`,
  });
  const other = `[remote "origin"]
	url = https://me:secret@example.com/me/blog.git
[remote "second"]
	url = https://me@github.com/me/blog.git
[remote "third"]
	url = https://me:ghp_secret@github.com/me/blog.git
[remote "fourth"]
	url = https://me:gho_secret@github.com.example.com/me/blog.git
`;
  const blog = write("blog/.git/config", { text: other, daysOld: 1 });
  const { mtimeMs } = statSync(blog);
  await scrubGitRemoteTokens();
  expect(readFileSync(shop, "utf8")).toBe(
    `[remote "origin"]\n\turl = https://github.com/me/shop.git\n# café\n`,
  );
  expect(readFileSync(blog, "utf8")).toBe(other);
  expect(statSync(blog).mtimeMs).toBe(mtimeMs);
});
