import { expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { TestHost } from "#ui/base/test-support/test-host.ts";
import { createNeonProjectForTemplate } from "./neon-template.ts";

test("a second attempt uses the linked project, and keeps the variables that linking wrote", async () => {
  const host = new TestHost();
  let variables = [
    { key: "DATABASE_URL", value: "kept" },
    { key: "PAYLOAD_SECRET", value: "old" },
  ];
  host.answer(neonContracts.createProject, () => {
    const message = "This app already has a Neon project linked. Disconnect it first.";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  });
  host.answer(miscContracts.getAppEnvVars, () => variables);
  host.answer(miscContracts.setAppEnvVars, ({ envVars }) => void (variables = envVars));

  await createNeonProjectForTemplate({ appId: 7, appName: "shop" });
  expect(variables).toHaveLength(5);
  expect(Object.fromEntries(variables.map(({ key, value }) => [key, value]))).toMatchObject({
    NEXT_PUBLIC_SERVER_URL: "http://localhost:32107",
    DATABASE_URL: "kept",
  });
});
