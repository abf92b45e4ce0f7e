import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { RunProgram } from "#host/base/run-program.ts";
import { linkSchemes } from "./schemes.ts";

const registrar =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

/**
 * macOS hands links to the application whose bundle names their scheme, as an event that neither
 * Node nor a browser can receive. So this makes a small one, which passes them on as an argument.
 */
export async function registerOnMac(
  userData: string,
  command: readonly string[],
  run: RunProgram,
): Promise<void> {
  const folder = join(userData, "url-handler");
  const source = join(folder, "handler.applescript");
  const script = handlerScript(command);
  if (existsSync(source) && readFileSync(source, "utf8") === script) return;

  const bundle = join(folder, "Morvint Studio.app");
  const properties = join(bundle, "Contents", "Info.plist");
  const types = [{ CFBundleURLName: "Morvint Studio", CFBundleURLSchemes: linkSchemes }];
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const draft = join(folder, "draft.applescript");
  writeFileSync(draft, script);
  for (const [program, ...args] of [
    ["/usr/bin/osacompile", "-o", bundle, draft],
    [
      "/usr/bin/plutil",
      "-replace",
      "CFBundleIdentifier",
      "-string",
      "morvint-studio.links",
      properties,
    ],
    ["/usr/bin/plutil", "-replace", "CFBundleURLTypes", "-json", JSON.stringify(types), properties],
    // The handler has no window, and so no place in the Dock.
    ["/usr/bin/plutil", "-replace", "LSUIElement", "-bool", "true", properties],
    ["/usr/bin/codesign", "--force", "--sign", "-", bundle],
    [registrar, "-f", bundle],
  ] as const) {
    const { code } = await run(program, [...args]);
    if (code !== 0) throw new Error(`${program} ended with exit code ${code}.`);
  }
  // Only now: a start that was interrupted here is to be repeated.
  writeFileSync(source, script);
}

/** Opened without a link, it starts the application. */
function handlerScript(command: readonly string[]): string {
  const line = command.map((word) => `'${word.replaceAll("'", "'\\''")}'`).join(" ");
  const start = `"${line.replace(/["\\]/g, "\\$&")} "`;
  const unawaited = `" > /dev/null 2>&1 &"`;
  return `on open location link
  do shell script ${start} & quoted form of link & ${unawaited}
end open location
on run
  do shell script ${start} & ${unawaited}
end run
`;
}
