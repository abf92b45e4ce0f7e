import type { NeonBranch } from "#host/cloud/app-links.ts";

/** What going back to a version needs of Neon and Supabase. */
export interface VersionCloud {
  storeDbTimestampAtCurrentVersion(request: { appId: number }): Promise<unknown>;
  /**
   * Gives the branch the data that the source had at the timestamp. With `preserveUnderName` its
   * former data become its parent, whose id is returned. Retries while the project is locked.
   */
  restoreNeonBranch(
    request: NeonBranch & { sourceBranchId: string; timestamp: string; preserveUnderName?: string },
  ): Promise<{ parentId?: string }>;
  /** Retries while the project is locked or the branch has children. */
  deleteNeonBranch(branch: NeonBranch): Promise<unknown>;
  getNeonConnectionUri(branch: NeonBranch): Promise<string>;
  writeDatabaseUrlEnv(request: { appPath: string; connectionUri: string }): Promise<unknown>;
  setDbPushDisabledEnv(request: { appPath: string; disabled: boolean }): Promise<unknown>;
  formatNeonError(error: unknown): string;
  /** How far back the database can be restored, in words, when the error's text tells. */
  neonRetentionWindowText(errorText: string): string | null;
  /** Returns the failures. */
  deployAllSupabaseFunctions(request: {
    appPath: string;
    supabaseProjectId: string;
    supabaseOrganizationSlug: string | null;
    skipPruneEdgeFunctions: boolean;
  }): Promise<string[]>;
}

export interface VersionServices {
  cloud: VersionCloud;
}
