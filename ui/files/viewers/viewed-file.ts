import { toPagePath } from "#bridge/shared/transport/scheme-path.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { phrase } from "#ui/base/translations/translator.ts";
import { copyPath, revealInFolder, showFailure } from "../path-actions.ts";
import { absolutePathOf, encodePath } from "../paths.ts";

/** What every viewer and editor is given. */
export interface ViewedFile {
  appId: number;
  filePath: string;
  /** The absolute folder of the app, once it is known. */
  appRootPath?: string;
}

/** Where the page streams the file from. */
export const appFileUrl = ({ appId, filePath }: ViewedFile): string =>
  toPagePath(`velkrin-studio-file://file/${appId}/${encodePath(filePath)}`);

/** The path in the project to which a text of the file links; null for an address elsewhere. */
export function linkedPath(filePath: string, link: string): string | null {
  const url = URL.parse(link, `project:///${encodePath(filePath)}`);
  if (url?.protocol !== "project:" || url.host !== "") return null;
  try {
    return decodeURIComponent(url.pathname.slice(1));
  } catch {
    return null;
  }
}

export function fileViewerActions({ appId, filePath, appRootPath }: ViewedFile) {
  const absolutePath = absolutePathOf(appRootPath, filePath);
  return {
    openExternally: () =>
      void ipcClient.app.openFileExternally({ appId, filePath }).catch(showFailure),
    /** Null while the app's folder is unknown. */
    revealInFolder: absolutePath === null ? null : () => revealInFolder(absolutePath),
    copyPath: () =>
      copyPath(
        absolutePath ?? filePath,
        absolutePath
          ? phrase("home:files.viewers.copiedAbsolutePath")
          : phrase("home:files.viewers.copiedPath"),
      ),
  };
}
