/*
 * Checks that setting up a template's database can be repeated: the host refuses a second project,
 * and the app still gets its variables.
 */
import { expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { createNeonProjectForTemplate } from "./neon-template.ts";

test("a second attempt uses the linked project", async () => {
  const host = new TestHost();
  host.answer(neonContracts.createProject, () => {
    // The kind and the exact text must both match what the code compares, or the error is thrown
    // on.
    const message = "This app already has a Neon project linked. Disconnect it first.";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  });
  host.accept(miscContracts.changeAppEnvVars);
  await createNeonProjectForTemplate({ appId: 7, appName: "shop" });
  const to = { key: "NEXT_PUBLIC_SERVER_URL", value: "http://localhost:32107" };
  // `arrayContaining` leaves room for the other variables, one of which is random.
  expect(host.take(miscContracts.changeAppEnvVars)).toMatchObject([
    { appId: 7, changes: expect.arrayContaining([{ to }]) },
  ]);
});
