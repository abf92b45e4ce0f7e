import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();

test.each([
  ["a NUL byte", "a\0b"],
  ["too many characters", "a".repeat(5_000)],
])("a path with %s is a validation error", async (_what, path) => {
  const appId = host.addApp().id;
  const results = await Promise.allSettled([
    host.window.request(appContracts.readAppFile, { appId, filePath: path }),
    host.window.request(appContracts.editAppFile, { appId, filePath: path, content: "" }),
    host.window.request(appContracts.createChatProject, { name: "Notes", directory: `/${path}` }),
    host.window.request(fileManagerContracts.createFolder, { appId, path }),
  ]);
  expect(results).toMatchObject(results.map(() => ({ reason: { kind: "validation" } })));
});
