import { resolve } from "node:path";
import { isWithin } from "#host/base/safe-paths.ts";
import { answerSafely, answerWithFile, badRequest, forbidden, notFound } from "./answers.ts";

export interface FileProtocolOptions {
  /** The folder of an app or chat project; absent when there is none with this id. */
  resolveAppRoot(appId: number): string | undefined;
}

/** Serves `velkrin-studio-file://file/<app id>/<path>`: any file inside an app's folder. */
export function createFileProtocolHandler({ resolveAppRoot }: FileProtocolOptions) {
  return (request: Request): Promise<Response> =>
    answerSafely(async () => {
      const { protocol, host, pathname } = new URL(request.url);
      if (protocol !== "velkrin-studio-file:" || host !== "file") throw forbidden();
      const [id = "", ...rest] = pathname.slice(1).split("/");
      if (rest.length === 0) throw badRequest();
      const appId = parseAppId(id);
      const relativePath = decodeURIComponent(rest.join("/"));
      if (relativePath === "") throw badRequest();
      const root = resolveAppRoot(appId);
      if (root === undefined) throw notFound();
      return answerWithFile(request, resolveContainedFilePath(root, relativePath));
    }, "Could not load file");
}

export function parseAppId(text: string): number {
  const id = Number(text);
  if (!/^[1-9]\d*$/.test(text) || !Number.isSafeInteger(id)) throw forbidden();
  return id;
}

/** Links inside the app may lead out of it: the user has placed them there. */
function resolveContainedFilePath(root: string, relativePath: string): string {
  const parts = relativePath.replaceAll("\\", "/").split("/");
  const path = resolve(root, ...parts.filter(Boolean));
  if (relativePath.includes("\0") || parts.includes("..") || !isWithin(resolve(root), path))
    throw forbidden();
  return path;
}
