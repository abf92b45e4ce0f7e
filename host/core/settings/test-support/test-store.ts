import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach } from "vitest";
import { openSecretStore } from "#host/desktop/secrets.ts";
import { setShellUserData } from "../../user-data.ts";
import { setSecretStore } from "../secrets.ts";

/** Gives each test of a file an empty user data folder and a secret store in a production build. */
export function temporarySettings(): { readonly userData: string; changeKey(): void } {
  let userData = "";
  const openStore = (keyFolder: string) =>
    setSecretStore(openSecretStore(join(userData, keyFolder), null), { mode: "production" });
  beforeEach(() => {
    userData = mkdtempSync(join(tmpdir(), "settings-"));
    setShellUserData(userData);
    openStore("key");
  });
  afterEach(() => {
    setSecretStore(null);
    setShellUserData(null);
    rmSync(userData, { recursive: true, force: true });
  });
  return {
    get userData() {
      return userData;
    },
    /** From now on, what was stored before can't be decrypted. */
    changeKey: () => openStore("other-key"),
  };
}
