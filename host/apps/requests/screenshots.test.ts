/*
 * Tests how screenshots are saved, limited in number, listed and given addresses. Each test saves
 * through the window's requests and then looks at the folder .velkrinStudio/screenshot or at the
 * lists that the host returns.
 */
import { readdirSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
/**
 * Gives a well-formed hash of 40 hexadecimal digits: 200 becomes 38 zeros and "c8".
 */
const hashOf = (index: number) => index.toString(16).padStart(40, "0");
const save = (appId: number, commitHash: string, dataUrl = "data:image/png;base64,AAAA") =>
  host.window.request(appContracts.saveAppScreenshot, { appId, commitHash, dataUrl });

test("an app keeps the newest hundred of its pictures", async () => {
  const names = Array.from({ length: 100 }, (_, index) => `${hashOf(index)}.png`);
  const pictures = names.map((name) => [`.velkrinStudio/screenshot/${name}`, ""]);
  const shop = host.add("shop", Object.fromEntries(pictures));
  const folder = join(shop.folder, ".velkrinStudio", "screenshot");
  // Files made in quick succession may share a time, so each gets its own: index 0 is the oldest
  // and 99 the newest.
  for (const [index, name] of names.entries()) utimesSync(join(folder, name), index, index);

  // This is picture 101, so the oldest, index 0, has to go; that is why the list below ends with
  // index 1.
  await save(shop.id, hashOf(200));
  // Where the user has his own files, also in a project whose rules know nothing of ours.
  const { files } = await host.window.request(appContracts.getApp, shop.id);
  expect(files.filter((path) => path.endsWith(".png"))).toEqual([]);
  // Both hashes are malformed, one by its letters and one by its 41 digits. They are skipped
  // without an error, and the count stays at 100.
  await save(shop.id, "z".repeat(40));
  await save(shop.id, `${hashOf(1)}0`);
  expect(readdirSync(folder)).toHaveLength(100);
  const { screenshots } = await host.window.request(appContracts.listAppScreenshots, {
    appId: shop.id,
  });
  const address = `velkrin-studio-media://media/app-id/${shop.id}/.velkrinStudio/screenshot/${hashOf(200)}.png`;
  // Only a part is compared, since an address also changes when its picture is taken anew.
  const url = expect.stringContaining(address);
  expect(screenshots[0]).toEqual({ commitHash: hashOf(200), url });
  expect(screenshots.at(-1)?.commitHash).toBe(hashOf(1));

  const blog = host.add("blog");
  // The first app has no pictures and 99 doesn't exist; both give null in their places.
  const appIds = [blog.id, 99, shop.id];
  const { thumbnails } = await host.window.request(appContracts.listAppThumbnails, { appIds });
  expect(thumbnails.map(({ thumbnailUrl }) => thumbnailUrl)).toEqual([null, null, url]);
});

test("only pictures are kept, and only inside the app", async () => {
  const { id, folder } = host.add("shop");
  await expect(save(id, hashOf(1), "data:text/html;base64,AAAA")).rejects.toThrow("Invalid");
  // The data alone has 5 MiB of characters, so the prefix takes the URL beyond the limit.
  const tooLong = `data:image/png;base64,${"A".repeat(5 * 1024 * 1024)}`;
  await expect(save(id, hashOf(1), tooLong)).rejects.toThrow("exceeds maximum allowed size");
  const outside = host.folder("outside");
  // Writing through this link would land outside of the app, though the path itself looks as if it
  // were inside.
  symlinkSync(outside, join(folder, ".velkrinStudio"));
  await expect(save(id, hashOf(1))).rejects.toThrow("Cannot modify files outside the app");
  expect(readdirSync(outside)).toEqual([]);
});

test("a picture that is taken anew has another address", async () => {
  const { id, folder } = host.add("shop");
  const readUrls = async () => {
    const [pictures, { thumbnails }] = await Promise.all([
      host.window.request(appContracts.listAppScreenshots, { appId: id }),
      host.window.request(appContracts.listAppThumbnails, { appIds: [id] }),
    ]);
    return [pictures.screenshots[0]?.url, thumbnails[0]?.thumbnailUrl];
  };
  await save(id, hashOf(1));
  // An old time makes sure that the next save gives a different one, however quickly it follows.
  utimesSync(join(folder, ".velkrinStudio", "screenshot", `${hashOf(1)}.png`), 1, 1);
  const [picture, thumbnail] = await readUrls();
  expect(thumbnail).toBe(picture);
  await save(id, hashOf(1));
  // Neither list may still give the old address, or a cached copy of the old picture could be
  // shown.
  expect(await readUrls()).not.toContain(picture);
});
