/*
 * Opens a file by its full path, without an app id. The path is resolved, then its place and its
 * extension are checked, and the document is opened last.
 */
import { extname, resolve } from "node:path";
import { createLoggedIpcHandle } from "#bridge/host/registrar.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { isInsideMediaFolder } from "../files/media-manifest.ts";
import { openDocument } from "../files/open-document.ts";
import type { Shell } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("shell_handlers");

/**
 * The space that ends the first string keeps .xml and .mp3 apart when split.
 */
const openableMediaExtensions: ReadonlySet<string> = new Set(
  (
    ".png .jpg .jpeg .gif .webp .svg .bmp .ico .pdf .txt .md .csv .json .xml " +
    ".mp3 .mp4 .wav .ogg .webm"
  ).split(" "),
);

/**
 * Needs exactly one folder name between missions and artifacts, and at least one character after
 * artifacts, so the folder itself doesn't match. Either kind of slash fits.
 */
const missionArtifactPath = /[\\/]\.morvint[\\/]missions[\\/][^\\/]+[\\/]artifacts[\\/]./;

/** Opens a media file of an app, or an artifact of a mission, with its default application. */
export function registerOpenFilePath(shell: () => Pick<Shell, "openPath">): void {
  const handle = createLoggedIpcHandle("shell_handlers");
  handle("open-file-path", async function openFilePath(_event, path) {
    if (typeof path !== "string" || path === "") throw externalError("No file path provided.");
    // Removes dot segments before the checks, which would otherwise accept
    // artifacts/../consensus.md by its text.
    const file = resolve(path);
    if (!isInsideMediaFolder(file) && !missionArtifactPath.test(file))
      throw externalError("Can only open files within .morvint/media directories.");
    const extension = extname(file).toLowerCase();
    if (!openableMediaExtensions.has(extension))
      throw new Error(`File type '${extension}' is not allowed. Only media files can be opened.`);
    const failure = await openDocument(shell(), file);
    if (failure) throw externalError(`Failed to open file: ${failure}`);
    log.debug("Opened file:", file);
  });
}
