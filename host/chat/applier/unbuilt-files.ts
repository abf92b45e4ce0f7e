import { join } from "node:path";
import { findViteConfigPath } from "#host/apps/upgrades/vite-config.ts";
import { findEntrySync } from "#host/base/safe-paths.ts";
import type { ChangedText } from "./changed-texts.ts";

const classicScript =
  /<script\b(?![^<>]*\btype=["']?module)[^<>]*\ssrc=["'](?![a-z]+:|[/%])(?:\.\/)?([^"'?#]+)/gi;
/** An import is built, too. */
const servedSource =
  /^(?!.*\b(?:import|from)\b).*?(["'`])(?:(?<=\bsrc=\{?.)|\/)((?:public|src)\/.+?\.(?:jpe?g|png|webp|gif|svg|avif|mp4|pdf))\1/gim;

/** Weak models load what Vite shows in the preview, and leaves out of the published app. */
export function describeUnbuilt(folder: string, texts: readonly ChangedText[]): string | undefined {
  const findNew = (pattern: RegExp, ofPath: RegExp) =>
    texts
      .filter(({ path }) => ofPath.test(path))
      .flatMap(({ before, after }) =>
        Array.from(after.matchAll(pattern), (match) => match.at(-1)!).filter(
          (file) => !before.includes(file),
        ),
      );
  /** Vite copies it as it is, and fails to build a page that loads it as a module. */
  const isCopied = (file: string) =>
    texts.some(({ path }) => path === `public/${file}`) ||
    findEntrySync(join(folder, "public", file));
  const script = findNew(classicScript, /^index\.html$/).find((file) => !isCopied(file));
  const [file] = findNew(servedSource, /^src\/.*\.[jt]sx?$/);
  if (!(script ?? file) || !findViteConfigPath(folder)) return undefined;
  return script
    ? `The published app would lack "${script}", and do nothing. Load it with type="module". What other scripts or attributes such as onclick use of it must then be set on \`window\`.`
    : `The published app would lack "${file}". Load a file of \`public\` without that folder's name, as in "/photo.jpg", and import one of \`src\`.`;
}
