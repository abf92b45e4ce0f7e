/*
 * Turns an app's file list into preview routes. Paths told by file names win; otherwise the
 * candidate router files are queried and parsed, and each adds its routes once its text has
 * arrived.
 */
import { useQueries } from "@tanstack/react-query";
import { appFileContentQuery } from "#ui/base/data/use-app-file-content.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import {
  discoverFrameworkRoutes,
  findRouterFiles,
  parseRouterFileRoutes,
  toRoutes,
} from "./discover-routes.ts";

/** The pages of an app. Router files are read again on each mount, since turns change them. */
export function usePreviewRoutes(appId: number) {
  const { app, loading, error } = useApp(appId);
  const files = app?.files ?? [];
  // An empty list is still an answer, so router files are read only for undefined.
  const frameworkPaths = discoverFrameworkRoutes(files);
  const reads = useQueries({
    queries: (frameworkPaths ? [] : findRouterFiles(files)).map((filePath) =>
      appFileContentQuery(appId, filePath),
    ),
  });
  return {
    routes: toRoutes(
      frameworkPaths ?? reads.flatMap(({ data = "" }) => parseRouterFileRoutes(data)),
    ),
    loading: loading || reads.some(({ isLoading }) => isLoading),
    error: error ?? reads.find((read) => read.error)?.error,
  };
}
