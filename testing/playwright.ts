// The real Playwright runner for the tests of an app, without a download.
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { findBrowser } from "#host/desktop/browser-path.ts";
import { browserMarkerFile } from "#host/recorded-tests/toolchain/browser-marker.ts";
import { headlessBrowser } from "./browser-flags.ts";

const packages = join(import.meta.dirname, "..", "node_modules");

const executables: Record<string, string | undefined> = {
  chromium: "chrome-linux64/chrome",
  "chromium-headless-shell": "chrome-headless-shell-linux64/chrome-headless-shell",
  ffmpeg: undefined,
};

function link(target: string, path: string): void {
  mkdirSync(dirname(path), { recursive: true });
  symlinkSync(target, path);
}

/**
 * Gives an app this project's own copy of `@playwright/test`, and the note that its browser was
 * downloaded: looking for the browser costs a first run two more starts of Playwright.
 */
export function givePlaywright(appFolder: string): void {
  link(join(packages, "@playwright/test"), join(appFolder, "node_modules/@playwright/test"));
  link(join(packages, "@playwright/test/cli.js"), join(appFolder, "node_modules/.bin/playwright"));
  const { version } = JSON.parse(
    readFileSync(join(appFolder, "node_modules/@playwright/test/package.json"), "utf8"),
  ) as {
    version: string;
  };
  const manifestFile = join(appFolder, "package.json");
  if (existsSync(manifestFile)) {
    const manifest = JSON.parse(readFileSync(manifestFile, "utf8")) as Record<string, object>;
    manifest.devDependencies = { ...manifest.devDependencies, "@playwright/test": version };
    writeFileSync(manifestFile, `${JSON.stringify(manifest, null, 2)}\n`);
  }
  const marker = { playwrightVersion: version, executablePath: findBrowser()?.path };
  writeFileSync(join(appFolder, browserMarkerFile), JSON.stringify(marker));
}

/** Makes Playwright take the installed browser for the one that it downloads into this home. */
export function givePlaywrightBrowser(home: string): void {
  const { browsers } = JSON.parse(
    readFileSync(join(packages, "playwright-core/browsers.json"), "utf8"),
  ) as { browsers: { name: string; revision: string }[] };
  for (const { name, revision } of browsers.filter((browser) => browser.name in executables)) {
    const folder = join(home, ".cache/ms-playwright", `${name.replaceAll("-", "_")}-${revision}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "INSTALLATION_COMPLETE"), "");
    writeFileSync(join(folder, "DEPENDENCIES_VALIDATED"), "");
    const browser = name === "chromium" ? findBrowser()!.path : headlessBrowser!;
    if (executables[name]) link(browser, join(folder, executables[name]));
  }
}
