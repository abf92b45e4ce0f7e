import { expect, test } from "vitest";
import { renamePath, renamePathSync } from "./rename.ts";

test.each(["EPERM", "EACCES", "EBUSY"])(
  "on Windows, a rename waits for what fails it with %s",
  async (code) => {
    let failures = 2;
    const attempt = () => {
      if (failures-- > 0) throw Object.assign(new Error(code), { code });
    };
    await renamePath("a", "b", { platform: "win32", attempt: async () => attempt() });
    failures = 2;
    renamePathSync("a", "b", { platform: "win32", attempt });

    failures = 2;
    expect(() => renamePathSync("a", "b", { platform: "linux", attempt })).toThrow(code);
  },
);
