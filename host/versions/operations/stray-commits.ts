import { gitKeepStrayCommits } from "#host/git/refs.ts";

/** Returns a warning that names the branch of what the user has committed during a preview. */
export async function keepStrayCommits(path: string): Promise<string | null> {
  const branch = await gitKeepStrayCommits(path);
  if (branch === null) return null;
  return `Changes that were committed while viewing an earlier version are kept on the branch ${branch}. The version history leads to it.`;
}
