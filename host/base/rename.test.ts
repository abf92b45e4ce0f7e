import { expect, test } from "vitest";
import { renamePathSync, whenReleased } from "./rename.ts";

test.each(["EPERM", "EACCES", "EBUSY"])(
  "on Windows, a rename waits for what fails it with %s",
  async (code) => {
    let failures = 2;
    const attempt = () => {
      if (failures-- > 0) throw Object.assign(new Error(code), { code });
    };
    await whenReleased(attempt, { platform: "win32" });
    failures = 2;
    renamePathSync("a", "b", { platform: "win32", attempt });

    failures = 2;
    expect(() => renamePathSync("a", "b", { platform: "linux", attempt })).toThrow(code);
    failures = Infinity;
    await expect(whenReleased(attempt, { platform: "win32", patienceMs: 0 })).rejects.toThrow(code);
  },
);
