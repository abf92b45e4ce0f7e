import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { closeLogFile, openLogFile } from "#host/base/logging.ts";
import { openSecretStore } from "#host/desktop/secrets.ts";
import {
  decryptSecret,
  deleteSettingsFiles,
  encryptSecret,
  getSettingsPath,
  readSettings,
  setSecretStore,
  tryWriteSettings,
  writeSettings,
} from "./index.ts";
import { temporarySettings } from "./test-support/test-store.ts";

const folder = temporarySettings();
const stored = (path = getSettingsPath()) => JSON.parse(readFileSync(path, "utf8"));
const store = (record: unknown, path = getSettingsPath()) =>
  writeFileSync(path, typeof record === "string" ? record : JSON.stringify(record));
const backupPath = () => `${getSettingsPath()}.bak`;
const token = (value: string) => ({ value });
const organization = (name: string) => ({
  accessToken: token(`${name}-access`),
  refreshToken: token(`${name}-refresh`),
  expiresIn: 3600,
  tokenTimestamp: 1,
});

describe("reading", () => {
  test("a first start creates the file, and only it counts as the first run", () => {
    const settings = readSettings();
    expect(settings).toMatchObject({ hasRunBefore: false, selectedTemplateId: "react" });
    expect(stored()).toEqual(settings);
    store({});
    expect(readSettings()).toEqual({ ...settings, hasRunBefore: true });
  });

  test.each([
    [
      "former names of modes",
      { selectedChatMode: "agent", defaultChatMode: "ask" },
      { selectedChatMode: "build", defaultChatMode: "ask" },
    ],
    ["too few steps", { maxToolCallSteps: 20 }, { maxToolCallSteps: 50 }],
    ["too many steps", { maxToolCallSteps: 5000 }, { maxToolCallSteps: 800 }],
    [
      "the older notification switch",
      { enableChatCompletionNotifications: true },
      { enableChatEventNotifications: true },
    ],
    ["keys of a newer version", { fromTheFuture: [1] }, { fromTheFuture: [1] }],
    [
      "choices of a newer version",
      {
        releaseChannel: "nightly",
        lastKnownPerformance: {},
        zoomLevel: "110",
        agentToolConsents: { read_file: "once", write_file: "never" },
      },
      { releaseChannel: "stable", zoomLevel: "110", agentToolConsents: { write_file: "never" } },
    ],
  ])("brings %s to the current form", (_, file, expected) => {
    store(file);
    expect(readSettings()).toMatchObject(expected);
  });

  test("retired keys are gone", () => {
    store({ imageSearch: 1, enableNativeGit: true, proSmartContextOption: "conservative" });
    for (const key of Object.keys(stored())) expect(readSettings()).not.toHaveProperty(key);
  });

  test("a text in place of an API key counts as none", () => {
    store({ providerSettings: { openai: { apiKey: token("Not Set") } } });
    expect(readSettings().providerSettings).toEqual({ openai: {} });
  });

  test("a missing or unreadable file falls back to its copy, then to the defaults", () => {
    writeSettings({ zoomLevel: "110" });
    writeSettings({ zoomLevel: "150" });
    expect(stored(backupPath())).toMatchObject({ zoomLevel: "110" });

    for (const unreadable of ['{"zoomLevel": "1', "[]", { zoomLevel: 100 }]) {
      store(unreadable);
      expect(readSettings().zoomLevel).toBe("110");
      expect(existsSync(getSettingsPath())).toBe(true);
    }
    rmSync(getSettingsPath());
    expect(readSettings().zoomLevel).toBe("110");
    expect(stored()).toMatchObject({ zoomLevel: "110" });

    rmSync(backupPath());
    store("{");
    expect(readSettings().zoomLevel).toBeUndefined();
    expect(readFileSync(getSettingsPath(), "utf8")).toBe("{");
  });
});

describe("writing", () => {
  test.each(["utf8", "utf16le"] as const)(
    "keeps what an editor has saved with a byte-order mark, in %s",
    (encoding) => {
      const edited = JSON.stringify({ zoomLevel: "110", githubAccessToken: token("k") });
      writeFileSync(getSettingsPath(), `\uFEFF${edited}`, encoding);
      writeSettings({ testHeaded: true });
      expect(stored()).toMatchObject({ zoomLevel: "110", testHeaded: true });
      expect(readSettings().githubAccessToken?.value).toBe("k");
    },
  );

  test("replaces whole keys and removes those without a value", () => {
    writeSettings({ zoomLevel: "110", providerSettings: { openai: { apiKey: token("k") } } });
    writeSettings({ zoomLevel: undefined, providerSettings: { azure: { resourceName: "r" } } });
    expect(stored()).not.toHaveProperty("zoomLevel");
    expect(readSettings().providerSettings).toEqual({ azure: { resourceName: "r" } });
  });

  test("an invalid record changes neither the file nor its copy", () => {
    writeSettings({ zoomLevel: "110" });
    writeSettings({ zoomLevel: "125" });
    const files = () => [stored(), stored(backupPath()), readdirSync(folder.userData)];
    const before = files();
    const invalid = { zoomLevel: "33" } as unknown as Partial<UserSettings>;
    expect(() => writeSettings(invalid)).toThrow(
      expect.objectContaining({
        kind: "validation",
        message: expect.stringMatching(/^Failed to write settings: /),
      }),
    );
    expect(tryWriteSettings(invalid, "trying")).toBe(false);
    expect(files()).toEqual(before);
  });

  test("over an unreadable file starts from its copy or the defaults, and keeps the file aside", () => {
    const takeKept = () => {
      const names = readdirSync(folder.userData).filter((name) => name.includes(".recovery-"));
      const paths = names.map((name) => join(folder.userData, name));
      const texts = paths.map((path) => readFileSync(path, "utf8"));
      for (const path of paths) rmSync(path);
      return texts;
    };
    writeSettings({ zoomLevel: "110" });
    writeSettings({ language: "de" });
    // Who edits it by hand may make the same mistake twice.
    for (const broken of ["broken", "broken too"]) {
      store(broken);
      writeSettings({ testHeaded: true });
      expect(readSettings()).toMatchObject({ zoomLevel: "110", testHeaded: true });
      expect(takeKept()).toEqual([broken]);
    }

    store("broken");
    rmSync(backupPath());
    writeSettings({ testHeaded: true });
    expect(readSettings().zoomLevel).toBeUndefined();
    expect(takeKept()).toEqual(["broken"]);
  });

  test("leaves an unreadable file in place when it can't be kept aside", () => {
    store("broken");
    const now = vi.spyOn(Date, "now").mockReturnValue(1);
    mkdirSync(`${getSettingsPath()}.recovery-1.bak`);
    expect(() => writeSettings({ zoomLevel: "110" })).toThrow("Failed to write settings");
    now.mockRestore();
    expect(readFileSync(getSettingsPath(), "utf8")).toBe("broken");
  });

  test("the reset leaves no copy from which the settings could come back", () => {
    store("broken");
    for (const zoomLevel of ["110", "125"] as const) writeSettings({ zoomLevel });
    expect(readdirSync(folder.userData)).toHaveLength(3);
    deleteSettingsFiles();
    expect(readdirSync(folder.userData)).toEqual([]);
  });
});

describe("secrets", () => {
  test("are trimmed, and in plain text neither on disk nor in the log", () => {
    openLogFile(join(folder.userData, "main.log"));
    const secrets: Partial<UserSettings> = {
      githubAccessToken: token("plain-github"),
      vercelAccessToken: token(" plain-vercel "),
      supabase: { accessToken: token("plain-a"), organizations: { acme: organization("plain") } },
      neon: { accessToken: token("plain-n"), refreshToken: token("plain-r") },
      providerSettings: {
        custom: { apiKey: token("plain-c") },
        vertex: { apiKey: token("plain-v"), serviceAccountKey: token("plain-s") },
      },
    };
    writeSettings(secrets);
    expect(readSettings()).toMatchObject({ ...secrets, vercelAccessToken: token("plain-vercel") });
    // Neither may the log quote a file that can't be parsed.
    store(`{"githubAccessToken": {"value": "plain-broken" oops`);
    writeSettings({ zoomLevel: "110" });
    readSettings();
    closeLogFile();
    for (const name of ["user-settings.json", "main.log"]) {
      expect(readFileSync(join(folder.userData, name), "utf8")).not.toContain("plain-");
    }
  });

  test("that can't be decrypted are absent, and survive unrelated writes as they are stored", () => {
    writeSettings({
      githubAccessToken: token("github"),
      vercelAccessToken: token("vercel"),
      neon: { accessToken: token("neon") },
      supabase: { organizations: { acme: organization("acme") } },
    });
    const before = stored();
    folder.changeKey();
    expect(readSettings()).not.toHaveProperty("githubAccessToken");
    expect(readSettings().supabase).toEqual({ organizations: {} });

    writeSettings({ zoomLevel: "110" });
    expect(stored()).toEqual({ ...before, zoomLevel: "110" });

    writeSettings({
      githubAccessToken: undefined,
      vercelAccessToken: token("new"),
      neon: undefined,
      supabase: { organizations: { fresh: organization("fresh") } },
    });
    expect(stored()).not.toHaveProperty("githubAccessToken");
    expect(stored()).not.toHaveProperty("neon");
    expect(stored().supabase.organizations.acme).toEqual(before.supabase.organizations.acme);
    expect(readSettings().vercelAccessToken).toMatchObject({ value: "new" });
    expect(Object.keys(readSettings().supabase?.organizations ?? {})).toEqual(["fresh"]);
  });

  test("of an unknown form are dropped without losing the other settings", () => {
    store({
      zoomLevel: "110",
      githubAccessToken: { value: 1 },
      vercelAccessToken: "text",
      supabase: { organizations: { acme: { accessToken: token("a") } } },
    });
    const settings = readSettings();
    expect(settings).toMatchObject({ zoomLevel: "110", supabase: { organizations: {} } });
    expect(settings).not.toHaveProperty("githubAccessToken");
    expect(settings).not.toHaveProperty("vercelAccessToken");
  });

  test("of the database say what to do when they can't be decrypted", () => {
    const refreshToken = encryptSecret("refresh");
    expect(decryptSecret(refreshToken)).toBe("refresh");
    folder.changeKey();
    expect(() => decryptSecret(refreshToken)).toThrow("connect the account again");
  });

  test("stop a write as long as the store is not open, or has no key", () => {
    writeSettings({ githubAccessToken: token("github") });
    const before = stored();
    setSecretStore(null, { mode: "production" });
    expect(() => writeSettings({ zoomLevel: "110" })).toThrow("not open yet");
    setSecretStore(openSecretStore("/dev/null/nowhere", null), { mode: "production" });
    expect(() => writeSettings({ vercelAccessToken: token("vercel") })).toThrow("no key");
    expect(stored()).toEqual(before);
  });
});
