/*
 * Checks the exact addresses built for media files and thumbnails, and that opening a local file
 * settles quietly even when the host refuses.
 */
import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import {
  buildAppMediaUrl,
  buildAppPathMediaUrl,
  buildMediaThumbnailUrl,
  openLocalFile,
} from "./media-addresses.ts";

test("media files are found below the app's id or its folder, and thumbnails by their version", () => {
  const media = "/velkrin-studio-media/media";
  expect(buildAppMediaUrl(12, "a b#1.png")).toBe(`${media}/app-id/12/.morvint/media/a%20b%231.png`);
  // The slashes of the folder are encoded too, so the whole path stays one segment of the address.
  expect(buildAppPathMediaUrl("/home/me/apps/shop", "cat.png")).toBe(
    `${media}/%2Fhome%2Fme%2Fapps%2Fshop/.morvint/media/cat.png`,
  );
  expect(buildMediaThumbnailUrl("C:\\shop", "cat.png", 1_700_000_000_000.5, 2048)).toBe(
    `${media}/C%3A%5Cshop/.morvint/media/cat.png?thumbnail=1&v=1700000000000.5%3A2048`,
  );
});

test("a file that can't be opened fails nobody, and no path asks for nothing", async () => {
  const host = new TestHost();
  // Both the opening and its fallback reject here, yet openLocalFile must still resolve, or the
  // awaits below would fail the test.
  host.answer(systemContracts.openFilePath, () => Promise.reject(new Error("gone")));
  host.answer(systemContracts.showItemInFolder, () => Promise.reject(new Error("gone")));
  // An empty path returns before the host is called, so only "/a.docx" is recorded.
  await openLocalFile("");
  await openLocalFile("/a.docx");
  expect(host.take(systemContracts.openFilePath)).toEqual(["/a.docx"]);
  expect(host.take(systemContracts.showItemInFolder)).toEqual(["/a.docx"]);
});
