/*
 * Tests the request that opens a file by its path, using a fake shell that records each path
 * instead of opening it. The tests share that record and the failure text, so their order matters.
 */
import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { registerOpenFilePath } from "./open-file-path.ts";

const opened: string[] = [];
/**
 * What the fake shell answers; empty means success. The last test sets it and doesn't reset it, so
 * a test that expects success belongs before that one.
 */
let failure = "";
registerOpenFilePath(() => ({
  async openPath(path) {
    opened.push(path);
    return failure;
  },
}));

const open = (path: string) => new TestWindow().request(systemContracts.openFilePath, path);

test("opens media of apps and artifacts of missions", async () => {
  const files = [
    "/apps/shop/.morvint/media/a.PNG",
    "/apps/shop/.velkrinStudio/media/x/b.pdf",
    "/apps/shop/.morvint/missions/leads/artifacts/report.md",
  ];
  // One after another, since the recorded order is compared.
  for (const file of files) await open(file);
  expect(opened).toEqual(files);
});

const outside = "Can only open files within .morvint/media directories.";

// The paths with dots start inside an allowed folder but resolve elsewhere, the first to
// /etc/a.png.
test.each([
  ["", "No file path provided."],
  ["/apps/shop/.morvint/media", outside],
  ["/apps/shop/media/a.png", outside],
  ["/apps/shop/.morvint/media/../../../../etc/a.png", outside],
  ["/apps/shop/.morvint/missions/leads/artifacts/../consensus.md", outside],
  ["/apps/shop/.morvint/missions/leads/artifacts/run.sh", "File type '.sh' is not allowed."],
  ["/apps/shop/.morvint/media/a.exe", "File type '.exe' is not allowed."],
  ["/apps/shop/.morvint/media/a.html", "File type '.html' is not allowed."],
  ["/apps/shop/.morvint/media/a", "File type '' is not allowed."],
])("refuses %j", async (path, message) => {
  // Drops paths recorded by earlier tests, so that the check below sees this case alone.
  opened.length = 0;
  await expect(open(path)).rejects.toThrow(message);
  expect(opened).toEqual([]);
});

test("tells why the system did not open the file", async () => {
  failure = "No application";
  await expect(open("/a/.morvint/media/a.png")).rejects.toMatchObject({
    kind: "external",
    message: "Failed to open file: No application",
  });
});
