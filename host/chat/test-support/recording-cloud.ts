/*
 * Stands in for the cloud services in tests by writing each request down as a short text instead
 * of sending it. Most methods build such a text and pass it to one private method, which stores
 * it, fails on demand and otherwise answers with the same text in parentheses. Tests can therefore
 * check the order of requests in the list and find an answer again wherever it was used.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ChatCloud } from "../cloud.ts";

/**
 * The first parameter of a method of the interface, so the fakes follow its signatures without
 * repeating them.
 */
type Request<Name extends keyof ChatCloud> = Parameters<ChatCloud[Name]>[0];

/** Notes in `calls` what is asked of Supabase and Neon. A call that names "broken" fails. */
export class RecordingCloud implements ChatCloud {
  readonly calls: string[] = [];

  /**
   * Being async, it turns the error into a rejected promise, as a failed request would. The call
   * is stored before the check, so a refused one is in the list too. "supabase context" gives
   * "(supabase context)".
   */
  async #note(call: string): Promise<string> {
    this.calls.push(call);
    if (call.includes("broken")) throw new Error("The service refused.");
    return `(${call})`;
  }

  buildSupabaseClientFileContent = () => this.#note("supabase client");
  getSupabaseContext = () => this.#note("supabase context");
  executeSupabaseSql = ({ query }: Request<"executeSupabaseSql">) =>
    this.#note(`supabase: ${query}`);
  deploySupabaseFunction = ({ functionName }: Request<"deploySupabaseFunction">) =>
    this.#note(`deploy ${functionName}`);
  deleteSupabaseFunction = ({ functionName }: Request<"deleteSupabaseFunction">) =>
    this.#note(`delete ${functionName}`);

  async redeploySupabaseFunctionsForChanges(
    request: Request<"redeploySupabaseFunctionsForChanges">,
  ) {
    const { pendingFunctionDeploys: pending, changedSharedModulePaths: shared } = request;
    // Pending functions a and b with the shared module x.ts are noted as "redeploy a,b after
    // x.ts".
    await this.#note(`redeploy ${pending.join()} after ${shared.join()}`);
    return [];
  }

  /**
   * Unlike the others, this really writes a file below the app's folder and notes nothing. The
   * number is fixed, so a second migration with the same description overwrites the first.
   */
  async writeSupabaseMigrationFile(appPath: string, sql: string, description?: string) {
    const path = `supabase/migrations/0000_${description}.sql`;
    await mkdir(join(appPath, "supabase/migrations"), { recursive: true });
    await writeFile(join(appPath, path), sql);
    return path;
  }

  neonDbClientTemplate = () => "(neon client)";
  /**
   * The name of the branch decides the answer: "verified-1" gives true, "main" gives false.
   */
  requiresEmailVerification = async ({ branchId }: Request<"requiresEmailVerification">) =>
    (await this.#note(`auth of ${branchId}`)).includes("verified");
  getNeonContext = ({ branchId }: Request<"getNeonContext">) =>
    this.#note(`context of ${branchId}`);
  executeNeonSql = ({ branchId, query }: Request<"executeNeonSql">) =>
    this.#note(`${branchId}: ${query}`);
  storeDbTimestampAtCurrentVersion = () => this.#note("timestamp");
}
