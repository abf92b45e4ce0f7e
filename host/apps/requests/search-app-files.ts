/*
 * Answers a search request with the hits of ripgrepSearch for the trimmed text; a blank query or
 * an absent folder gives an empty list and starts no search.
 */
import { existsSync } from "node:fs";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { folderOfApp } from "../app-records.ts";
import { ripgrepSearch } from "../text-search.ts";

export function registerSearchAppFiles(): void {
  registerContractHandler(appContracts.searchAppFiles, async (_event, { appId, query }) => {
    const text = query.trim();
    const appPath = folderOfApp(appId);
    // A chat project has no folder until something comes into it.
    return text === "" || !existsSync(appPath) ? [] : ripgrepSearch({ appPath, query: text });
  });
}
