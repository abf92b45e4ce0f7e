/*
 * Runs the two protocol handlers directly with `Request` objects against a real folder tree in the
 * temp directory, so links, ranges and encodings behave as on disk. `beforeAll` builds one app
 * folder that all the tests share, with a secret file beside it that no answer may reveal. The
 * tables check status and body together, which tells a refused path (403) from a missing one (404)
 * and a malformed one (400).
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { manifestName } from "../files/media-manifest.ts";
import { createFileProtocolHandler } from "./app-files.ts";
import { createMediaProtocolHandler } from "./media.ts";

let root: string;
let app: string;
const serveAppFile = createFileProtocolHandler({
  // `app` is read when a request arrives, so the handler can be built here, before `beforeAll` has
  // set it. Id 3 is the only app that exists.
  resolveAppRoot: (id) => (id === 3 ? app : undefined),
});
const serveMedia = createMediaProtocolHandler({
  thumbnails: { getOrCreate: () => expect.unreachable() },
  resolveAppPath: (path) => join(root, path),
  resolveAppId: (id) => (id === 3 ? app : undefined),
});

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), "protocols-"));
  app = join(root, "shop");
  mkdirSync(join(app, ".morvint", "media"), { recursive: true });
  // Screenshots lie only in this second data folder, while the table asks for `c1.png` under
  // `.morvint`; the 200 shows that both are searched.
  mkdirSync(join(app, ".velkrinStudio", "screenshot"), { recursive: true });
  writeFileSync(join(root, "secret.png"), "secret");
  writeFileSync(join(app, "clip.webm"), "0123456789");
  // The byte order mark puts the playlist's tag after the first character, so a check for the very
  // start of the file would miss it.
  writeFileSync(join(app, "film.mp4"), "\ufeff#EXTM3U\nhttps://example.com/?told=secret");
  writeFileSync(join(app, ".morvint", "media", "a b.png"), "picture");
  const entry = { logicalName: "a", originalName: "a", mimeType: "", sizeBytes: 7, createdAt: "" };
  // No file is called `a.png`; a request for it finds nothing on disk and reaches `a b.png`
  // through this manifest entry.
  const renamed = { ...entry, storedFileName: "a b.png", formerFileNames: ["a.png"] };
  writeFileSync(join(app, ".morvint", "media", manifestName), JSON.stringify([renamed]));
  writeFileSync(join(app, ".velkrinStudio", "screenshot", "c1.png"), "screen");
  symlinkSync(join(root, "secret.png"), join(app, ".morvint", "media", "link.png"));
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

const answer = async (pending: Promise<Response> | Response) => {
  const response = await pending;
  return [response.status, response.headers.get("Content-Type"), await response.text()];
};

// Encoded separators survive URL parsing, which would resolve a plain `..` itself:
// `x%2F..%2F..%2Fsecret.png` becomes `x/../../secret.png` only in the handler. `%ff` is no valid
// UTF-8, so decoding throws a `URIError`, answered with 400.
test.each([
  ["/3/clip.webm", 200, "0123456789"],
  // A playlist, whose parts the browser would load from elsewhere.
  ["/3/film.mp4", 403, "Forbidden"],
  ["/3/missing.txt", 404, "Not Found"],
  ["/4/clip.webm", 404, "Not Found"],
  ["/03/clip.webm", 403, "Forbidden"],
  ["/3/x%2F..%2F..%2Fsecret.png", 403, "Forbidden"],
  ["/3/..%5Csecret.png", 403, "Forbidden"],
  ["/3/%ff", 400, "Bad Request"],
  ["/3", 400, "Bad Request"],
])("the file %s answers %i", async (path, status, text) => {
  const [actualStatus, , actualText] = await answer(
    serveAppFile(new Request(`velkrin-studio-file://file${path}`)),
  );
  expect([actualStatus, actualText]).toEqual([status, text]);
});

test("a video can be read from anywhere", async () => {
  const response = await serveAppFile(
    new Request("velkrin-studio-file://file/3/clip.webm", { headers: { Range: "bytes=7-" } }),
  );
  expect(response.headers.get("Content-Range")).toBe("bytes 7-9/10");
  expect(await answer(response)).toEqual([206, "video/webm", "789"]);
});

test("a text is shown whatever its encoding and kind, and can still be read as it is", async () => {
  // Here `ü` and `ß` take one byte each, which is not valid UTF-8.
  const saved = Buffer.from("Süß;5", "latin1");
  writeFileSync(join(app, ".morvint", "media", "prices.csv"), saved);
  writeFileSync(join(app, ".morvint", "media", "page.html"), "Süß");
  const address = "velkrin-studio-media://media/app-id/3/.morvint/media";
  const show = (name: string) => answer(serveMedia(new Request(`${address}/${name}`)));
  expect(await show("prices.csv?text=1")).toEqual([200, "text/plain; charset=utf-8", "Süß;5"]);
  expect(await show("page.html?text=1")).toEqual([200, "text/html; charset=utf-8", "Süß"]);
  // Without `text=1` the bytes must come back unchanged, so they are compared as bytes: `text()`
  // would decode them as UTF-8 and lose the two letters.
  const file = await serveMedia(new Request(`${address}/prices.csv`));
  expect(Buffer.from(await file.arrayBuffer())).toEqual(saved);
});

test.each([
  ["/shop/.morvint/media/a%20b.png", 200, "picture"],
  ["/app-id/3/.velkrinStudio/media/a%20b.png", 200, "picture"],
  ["/app-id/3/.morvint/media/a.png", 200, "picture"],
  ["/app-id/3/.morvint/screenshot/c1.png", 200, "screen"],
  ["/app-id/4/.morvint/media/a%20b.png", 404, "Not Found"],
  ["/shop/.morvint/media/link.png", 403, "Forbidden"],
  ["/shop/.morvint/media/..%2F..%2Fclip.webm", 403, "Forbidden"],
  ["/shop/.git/media/config", 403, "Forbidden"],
  ["/shop/.morvint/media", 403, "Forbidden"],
])("the media file %s answers %i", async (path, status, text) => {
  const [actualStatus, , actualText] = await answer(
    serveMedia(new Request(`velkrin-studio-media://media${path}`)),
  );
  expect([actualStatus, actualText]).toEqual([status, text]);
});
