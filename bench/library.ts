/*
 * Fills the media folder of a new app with pictures, then times two steps in the window: until the
 * library lists the folder, and until the opened folder shows its first thumbnails. One watch for
 * long tasks spans both steps. The pictures must be on disk before the library is opened, since
 * the page is awaited by their full count.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import sharp from "sharp";
import { Studio } from "../e2e/studio.ts";
import { type Figure, timed, watchLongTasks } from "./measure.ts";

/**
 * Also part of the text that the benchmark waits for; the names of the figures spell the number
 * out by themselves.
 */
const pictureCount = 2000;

/** Opening a media library of 2,000 pictures, none of which has a thumbnail yet. */
export async function benchmarkLibrary(): Promise<Figure[]> {
  const studio = await Studio.start();
  try {
    await studio.window();
    await addPictures((await studio.seedApp("Shop")).folder);
    // Starts from another page of the library, and waits until it is there, so that loading it
    // does not count in the listing.
    const page = await studio.open("/library/themes");
    await page.getByRole("heading", { name: "Themes" }).waitFor();
    // Begins before both timed steps and is read after them, so a long task in either one counts.
    const longestTask = await watchLongTasks(page);
    // Not by role: finding one is a long task of its own.
    const folder = page.getByText(`${pictureCount} media files`);
    const listing = await timed(async () => {
      await studio.open("/library/media");
      await folder.waitFor();
    });
    // The clock starts with the click, so finding the folder is left to the step before.
    const opening = await timed(async () => {
      await folder.click();
      await waitForThumbnails(page, 12);
    });
    return [
      {
        what: "longest task while a library of 2,000 pictures opens",
        ours: await longestTask(),
        unit: "ms",
        aim: 50,
      },
      { what: "until its folder is listed", ours: listing, unit: "ms" },
      { what: "until the folder shows 12 new thumbnails", ours: opening, unit: "ms" },
    ];
  } finally {
    await studio.stop();
  }
}

async function addPictures(appFolder: string): Promise<void> {
  const media = join(appFolder, ".morvint", "media");
  const create = { width: 1024, height: 1024, channels: 3, background: "teal" } as const;
  // Encoded once and written under 2,000 names, so the files differ in name only.
  const picture = await sharp({ create }).png().toBuffer();
  mkdirSync(media, { recursive: true });
  for (let index = 0; index < pictureCount; index++)
    writeFileSync(join(media, `picture-${index}.png`), picture);
}

/**
 * An image has a naturalWidth of 0 until it has loaded, so empty frames in the list do not count
 * as thumbnails.
 */
function waitForThumbnails(page: Page, count: number) {
  return page.waitForFunction(
    `[...document.querySelectorAll("main li img")].filter((image) => image.naturalWidth).length >= ${count}`,
  );
}
