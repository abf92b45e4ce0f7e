import { constants, existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { cp, mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type RunProgram, runProgram } from "#host/base/run-program.ts";
import { type BrowserPath, findBrowser } from "../browser-path.ts";

const log = createLogger("mac_browser");

export interface WindowBrowser {
  program: string;
  flags: string[];
  /** Takes its place in the same start if it cannot run. */
  findOther?(): Promise<string>;
  /** To be called when it has shown a page: a copy that never did is not used again. */
  confirm(): void;
}

interface Mac {
  /** A PNG picture of 512 pixels, for the Dock. */
  icon: string;
  run?: RunProgram;
  /** The installed browser of which a name comes last. */
  find?(last: string | undefined): BrowserPath | null;
}

/**
 * To macOS, all that runs from one bundle is one application: links from other programs and clicks
 * in the Dock could land in our windows instead of the user's, or the other way round. So ours get a
 * copy of the browser under a name of its own or, where that cannot be, one that he uses less.
 */
export async function chooseWindowBrowser(
  installed: BrowserPath,
  folder: string,
  { icon, run = runProgram, find = (last) => findBrowser(undefined, undefined, last) }: Mac,
): Promise<WindowBrowser> {
  const copy = await copyBrowser(installed.path, folder, icon, run).catch((error: unknown) => {
    log.warn("The windows will belong to an installed browser:", errorMessage(error));
    return null;
  });
  const findOther = async () => (find(await defaultBrowser(run)) ?? installed).path;
  return copy ? { ...copy, findOther } : { program: await findOther(), flags: [], confirm() {} };
}

/** Returns null when the copy of this version has failed before. */
async function copyBrowser(
  path: string,
  folder: string,
  icon: string,
  run: RunProgram,
): Promise<WindowBrowser | null> {
  const [, original, program] = /^(.+\.app)\/(Contents\/MacOS\/.+)$/.exec(path) ?? [];
  if (!original || !program) return null;
  const bundle = join(folder, "Morvint Studio.app");
  const [source, unproven] = [join(folder, "source"), join(folder, "unproven")];
  // Changes when the browser is updated: an old copy would keep the faults that this has mended.
  const version = `${original} ${statSync(join(original, "Contents", "Info.plist")).mtimeMs}`;
  const isCurrent = existsSync(source) && readFileSync(source, "utf8") === version;
  if (isCurrent && existsSync(unproven)) return null;
  if (!isCurrent) {
    rmSync(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    writeFileSync(unproven, "");
    writeFileSync(source, version);
    await makeCopy({ original, bundle, program }, await readFile(icon), run);
  }
  return {
    program: join(bundle, program),
    // The keychain would ask whether this program may have the key that belongs to the original.
    flags: ["--use-mock-keychain"],
    confirm: () => rmSync(unproven, { force: true }),
  };
}

const ownProperties = {
  CFBundleIdentifier: "morvint-studio",
  CFBundleName: "Morvint Studio",
  CFBundleDisplayName: "Morvint Studio",
  CFBundleIconFile: "studio.icns",
};

/** By these it would offer itself for web pages and documents, and look for updates of its own. */
const foreignProperties = [
  "CFBundleIconName",
  "CFBundleURLTypes",
  "CFBundleDocumentTypes",
  "NSUserActivityTypes",
  "KSProductID",
  "KSUpdateURL",
];

// The first start of a program, which the system looks at, takes many seconds.
const toolTimeoutMs = 60_000;

async function makeCopy(
  { original, bundle, program }: Record<"original" | "bundle" | "program", string>,
  icon: Buffer,
  run: RunProgram,
): Promise<void> {
  const must = async (tool: string, ...args: string[]) => {
    const { code } = await run(tool, args, { timeoutMs: toolTimeoutMs });
    if (code !== 0) throw new Error(`${tool} ended with exit code ${code}.`);
  };
  // The copy gets a signature that says nothing, so the system has to trust the original.
  await must("/usr/sbin/spctl", "--assess", "--type", "execute", original);
  console.log("Copying the browser for the windows. This happens again only after its updates.");
  // On the file system of a Mac, the copy takes no space.
  const mode = constants.COPYFILE_FICLONE;
  await cp(original, bundle, { recursive: true, verbatimSymlinks: true, mode });
  const contents = join(bundle, "Contents");
  await writeFile(join(contents, "Resources", ownProperties.CFBundleIconFile), iconFile(icon));
  const properties = join(contents, "Info.plist");
  for (const [name, value] of Object.entries(ownProperties))
    await must("/usr/bin/plutil", "-replace", name, "-string", value, properties);
  // Each fails where there is no such property.
  for (const name of foreignProperties) await run("/usr/bin/plutil", ["-remove", name, properties]);
  await must("/usr/bin/xattr", "-dr", "com.apple.quarantine", bundle);
  await must("/usr/bin/codesign", "--force", "--sign", "-", bundle);
  // The system ends what it does not trust: the user should not meet that as a failed start.
  await must(join(bundle, program), "--version");
}

/** The system's format for icons: parts with a type and a length, here a single one. */
function iconFile(png: Buffer): Buffer {
  const part = (type: string, content: Buffer) => {
    const head = Buffer.alloc(8);
    head.write(type, "latin1");
    head.writeUInt32BE(head.length + content.length, 4);
    return Buffer.concat([head, content]);
  };
  return part("icns", part("ic09", png));
}

const namesById: Record<string, string> = {
  "com.google.chrome": "Chrome",
  "org.chromium.chromium": "Chromium",
  "com.microsoft.edgemac": "Edge",
  "com.brave.browser": "Brave",
};

/** The name of the browser in which links open; undefined for one that cannot draw our windows. */
async function defaultBrowser(run: RunProgram): Promise<string | undefined> {
  const folder = join(homedir(), "Library", "Preferences", "com.apple.LaunchServices");
  const file = join(folder, "com.apple.launchservices.secure.plist");
  const listing = await run("/usr/bin/plutil", ["-convert", "xml1", "-o", "-", file]).catch(
    () => null,
  );
  const handler =
    /<key>LSHandlerRoleAll<\/key>\s*<string>([^<]+)<\/string>\s*<key>LSHandlerURLScheme<\/key>\s*<string>https<\/string>/;
  return namesById[handler.exec(listing?.output ?? "")?.[1]?.toLowerCase() ?? ""];
}
