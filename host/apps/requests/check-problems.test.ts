/*
 * Checks how the problems request passes on a report and how it translates failures. The handlers
 * are registered once with a fake type checker, whose check function each test replaces before it
 * sends a request.
 */
import { expect, test } from "vitest";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { registerProblemsHandlers, type TypeChecks } from "./check-problems.ts";

const projects = temporaryProjects();
let checkTypesOfApp: TypeChecks["checkTypesOfApp"];
registerProblemsHandlers({
  // The arrow function looks the variable up at each call. Passing the variable itself would hand
  // over undefined, as no test has set it yet.
  checkTypesOfApp: (project) => checkTypesOfApp(project),
  typeCheckFailureKind: (error) =>
    String(error).includes("No TypeScript") ? "tsconfig-not-found" : undefined,
  typeCheckUnavailableMessage: ({ kind, appPath }) => `${kind} in ${appPath}`,
});
const check = (appId: number) => new TestWindow().request(miscContracts.checkProblems, { appId });

test("the type check of the app's folder is answered", async () => {
  const { id, folder } = projects.add("shop");
  const problem = { line: 1, column: 2, message: "Wrong", code: 2322, snippet: "" };
  checkTypesOfApp = async ({ appPath }) => ({
    problems: [{ file: appPath, ...problem }],
    outcome: "errors",
  });
  // The fake puts appPath into the report as the file, which shows that the check got the app's
  // folder.
  expect(await check(id)).toEqual({ problems: [{ file: folder, ...problem }], outcome: "errors" });
});

test("a project that can't be checked is explained; any other failure passes on", async () => {
  const { id, folder } = projects.add("notes", {}, { type: "chat" });
  checkTypesOfApp = async () => Promise.reject(new Error("No TypeScript configuration file found"));
  const message = `tsconfig-not-found in ${folder}`;
  await expect(check(id)).rejects.toMatchObject({ message, kind: "precondition" });
  checkTypesOfApp = async () => Promise.reject(new Error("Out of memory"));
  await expect(check(id)).rejects.toThrow("Out of memory");
  // An unknown app is refused before the check runs, otherwise the failure set above would appear
  // here.
  await expect(check(99)).rejects.toThrow("App not found: 99");
});
