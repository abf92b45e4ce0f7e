import { readRecord } from "#host/apps/changes/record.ts";

const moduleFile = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|css|s[ac]ss|less)$/;
/** A development server hands these out as they are, and follows none of them. */
const staticFolder = /(?:^|\/)(?:public|static)\//;

/** Whether a turn has changed nothing but modules: of those, the app's server tells its pages. */
export async function changedOnlyModules(requestId: string): Promise<boolean> {
  const changes = (await readRecord(requestId)) ?? [];
  return (
    changes.length > 0 &&
    changes.every(({ path }) => moduleFile.test(path) && !staticFolder.test(path))
  );
}
