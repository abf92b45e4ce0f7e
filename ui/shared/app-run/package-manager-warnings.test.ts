/*
 * Takes one manager through ranking, dismissal and reset for app 1, where each step builds on the
 * state the previous one left.
 */
import { expect, test } from "vitest";
import { PackageManagerWarningManager } from "./package-manager-warnings.ts";

test("an app shows the warning that matters most, until the user has enough", () => {
  const warnings = new PackageManagerWarningManager();
  const shown = () => warnings.getSnapshot(1)?.message;
  const warn = (kind: "pnpm-migration" | "release-age", message: string) => {
    warnings.setWarning(1, { kind, message });
    return shown();
  };
  expect(warn("pnpm-migration", "a")).toBe("a");
  expect(warn("release-age", "b")).toBe("b");
  // The lower rank cannot replace "b", while "d" below has the same rank and does.
  expect(warn("pnpm-migration", "c")).toBe("b");
  expect(warn("release-age", "d")).toBe("d");
  warnings.dismiss(1);
  expect(warn("release-age", "e")).toBeUndefined();
  warnings.clearAllForApp(1);
  expect(warn("pnpm-migration", "f")).toBe("f");
});
