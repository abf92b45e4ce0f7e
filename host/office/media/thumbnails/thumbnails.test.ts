/*
 * Checks thumbnails from the header of the source to the answer of the media protocol, with real
 * images made by sharp. Most tests write a file to a temporary media folder and ask for it as a
 * window would. Those that need control over the decoder call the service directly with a scale
 * function of their own. The tests share the folder and the cache, so each one uses its own file
 * names or overwrites the content.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import sharp from "sharp";
import { afterAll, expect, test, vi } from "vitest";
import { createMediaProtocolHandler } from "#host/apps/protocols/media.ts";
import { setShellUserData } from "#host/core/folders.ts";
import { invalidateMediaThumbnailCache, thumbnailCachePath } from "./cache.ts";
import { sniffImageDimensions } from "./image-dimensions.ts";
import { createThumbnailService } from "./service.ts";

const root = mkdtempSync(join(tmpdir(), "thumbnails-"));
const media = join(root, ".morvint", "media");
mkdirSync(media, { recursive: true });
// Puts the thumbnail cache under the temporary folder too, so the removal at the end covers it.
setShellUserData(root);
afterAll(() => rmSync(root, { recursive: true }));

const picture = (width: number, height: number, alpha = 1) =>
  sharp({ create: { width, height, channels: 4, background: { r: 200, g: 80, b: 0, alpha } } });
const png = await picture(600, 300).png().toBuffer();

function write(name: string, content: Buffer | string): string {
  writeFileSync(join(media, name), content);
  return join(media, name);
}

/**
 * Changes only the size in the PNG header; the pixels stay those of 600 by 300. The header reader
 * doesn't compare the chunk's checksum, so it believes the new numbers.
 */
function claiming(width: number, height: number): Buffer {
  const bytes = Buffer.from(png);
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}

const serve = createMediaProtocolHandler({
  thumbnails: createThumbnailService(),
  // The app named in the address doesn't matter: everything resolves to the temporary folder.
  resolveAppPath: () => root,
  resolveAppId: () => root,
});
const thumbnailOf = (name: string, version = "") =>
  serve(
    new Request(`velkrin-studio-media://media/app/.morvint/media/${name}?thumbnail=1&v=${version}`),
  );
/**
 * Must give the same text as the service does, or the cache paths computed here would miss its
 * files.
 */
const versionOf = (path: string) => `${statSync(path).mtimeMs}:${statSync(path).size}`;

// The three kinds of WebP store their size differently, so each has its own branch in the reader.
// The Exif data puts another segment before the JPEG's frame header, which the reader must step
// over.
test.each([
  ["PNG", picture(701, 333).png()],
  ["GIF", picture(701, 333).gif()],
  [
    "JPEG",
    picture(701, 333)
      .withExif({ IFD0: { Artist: "Ada" } })
      .jpeg(),
  ],
  ["progressive JPEG", picture(701, 333).jpeg({ progressive: true })],
  ["lossy WebP", picture(701, 333).removeAlpha().webp()],
  ["lossless WebP", picture(701, 333).webp({ lossless: true })],
  ["extended WebP", picture(701, 333, 0.5).webp()],
])("the size of a %s is read from its header, and a cut one is refused", async (_, image) => {
  const bytes = await image.toBuffer();
  expect(sniffImageDimensions(bytes)).toEqual({ width: 701, height: 333 });
  // Fewer than 10 bytes are too few for any of the readers.
  for (let length = 0; length < 10; length++)
    expect(() => sniffImageDimensions(bytes.subarray(0, length))).toThrow("corrupt image");
});

// 600 by 300 shrinks to 240 by 120, and 30 by 20 is not enlarged. The line would be 0.03 pixels
// high but keeps 1. The camera image has 24 million pixels, which only a JPEG may have.
// Orientation 6 is a quarter turn, so 600 by 300 is shown upright, as 120 by 240.
test.each([
  ["wide..png", picture(600, 300).png(), [240, 120]],
  ["small.png", picture(30, 20).png(), [30, 20]],
  ["line.png", picture(9000, 1).png(), [240, 1]],
  ["camera.jpg", picture(6000, 4000).jpeg(), [240, 160]],
  ["turned.png", picture(600, 300).withMetadata({ orientation: 6 }).jpeg(), [120, 240]],
])("the thumbnail of %s keeps its proportions", async (name, image, size) => {
  write(name, await image.toBuffer());
  const { format, width, height } = await sharp(await (await thumbnailOf(name)).bytes()).metadata();
  expect([format, width, height]).toEqual(["png", ...size]);
});

// The first 40 bytes of the PNG still hold its whole size, so the cut file passes the header check
// and fails only in the decoder.
test.each([
  ["empty", "", 400, "Image file is empty"],
  ["a drawing", '<svg width="9" height="9"/>', 415, "Unsupported or corrupt image"],
  ["cut", png.subarray(0, 40), 415, "Could not create image thumbnail"],
  ["50,000 pixels a side", claiming(50_000, 50_000), 413, "Image dimensions are too large"],
  ["too wide", claiming(10_001, 1), 413, "Image dimensions are too large"],
  ["too large in area", claiming(5000, 5000), 413, "Image dimensions are too large"],
])("a file that is %s gets none", async (_, content, status, text) => {
  write("odd.png", content);
  const response = await thumbnailOf("odd.png");
  expect([response.status, await response.text()]).toEqual([status, text]);
});

test("a file over 32 MiB gets none", async () => {
  // Growing the file fills it with zeros behind a valid PNG, so its size, one byte over the limit,
  // is the only reason to refuse it.
  truncateSync(write("huge.png", png), 32 * 1024 * 1024 + 1);
  expect(await (await thumbnailOf("huge.png")).text()).toBe("Image file is too large");
});

// Each output passes the checks before the one it is meant to fail. The last is a valid header
// padded with zeros to one byte over 1 MiB.
test.each([
  ["no PNG", Buffer.from("GIF89a"), 415, "Invalid thumbnail output format"],
  ["empty", claiming(0, 240), 415, "Invalid thumbnail output"],
  ["too high", claiming(240, 241), 415, "Invalid thumbnail output"],
  [
    "over 1 MiB",
    Buffer.concat([claiming(240, 240)], 1024 * 1024 + 1),
    413,
    "Thumbnail output is too large",
  ],
])("a thumbnail that is %s is refused and not cached", async (_, output, status, message) => {
  const path = write("source.png", png);
  // The scale function is replaced, so the output under test stands in for the decoder's result.
  const service = createThumbnailService(async () => output);
  await expect(service.getOrCreate(path, path)).rejects.toMatchObject({ status, message });
  expect(existsSync(thumbnailCachePath(path, versionOf(path)))).toBe(false);
});

test("a thumbnail is kept until its source changes, it is damaged or it is invalidated", async () => {
  const path = write("kept.png", png);
  const ask = async (version = versionOf(path)) => {
    const { headers } = await thumbnailOf("kept.png", version);
    return `${headers.get("X-Velkrin-Studio-Thumbnail-Cache")}; ${headers.get("Cache-Control")}`;
  };
  expect(await ask()).toBe("miss; private, max-age=31536000, immutable");
  // The cache goes by the file's real version, so this is a hit. The address names another
  // version, though, and the window must not keep the answer under it.
  expect(await ask("another version")).toBe("hit; no-store");

  // The size stays the same, and the time gets a fraction of a millisecond, about 1234.5. Rounding
  // on either side would make the versions differ.
  utimesSync(path, 1, 1.2345);
  expect(await ask()).toMatch(/^miss/);
  const cached = thumbnailCachePath(path, versionOf(path));
  // Writing the new version has removed the thumbnail of the old one.
  expect(readdirSync(dirname(cached))).toHaveLength(1);
  // This text has no PNG signature, so the file is thrown away and made again.
  writeFileSync(cached, "damaged");
  expect(await ask()).toMatch(/^miss/);
  await invalidateMediaThumbnailCache(path);
  expect(await ask()).toMatch(/^miss/);
});

test("one is made at a time, 64 wait, and a source that changes meanwhile is refused", async () => {
  // Holds every scaling until the test opens it, which keeps the first request at work and the
  // others waiting.
  const gate = Promise.withResolvers<Buffer>();
  const scale = vi.fn(() => gate.promise);
  const service = createThumbnailService(scale);
  const ask = (path: string) =>
    service.getOrCreate(path, path).then(
      () => 200,
      ({ status }: { status: number }) => status,
    );

  const changing = ask(write("changing.png", png));
  // By now the first image has been read, so the next write changes the file between the reading
  // and the final version check.
  await vi.waitFor(() => expect(scale).toHaveBeenCalled());
  write("changing.png", "other");
  // One is at work, so 64 of these 65 fill the queue and one is left over.
  const others = Array.from({ length: 65 }, (_, index) => ask(write(`${index}.png`, png)));
  // The accepted requests hang on the gate, so the refusal is the first to settle.
  expect(await Promise.race(others)).toBe(429);
  expect(scale).toHaveBeenCalledTimes(1);

  // The 600 by 300 header would be refused as output; this size passes.
  gate.resolve(claiming(240, 120));
  expect(await changing).toBe(409);
  expect((await Promise.all(others)).filter((status) => status === 200)).toHaveLength(64);

  scale.mockClear();
  const twice = write("twice.png", png);
  // The later request shares the work in progress or finds the finished thumbnail, so scaling runs
  // once.
  await Promise.all([ask(twice), ask(twice)]);
  expect(scale).toHaveBeenCalledTimes(1);
});
