import type { AppView } from "#bridge/contracts/app.ts";

/** Whether an app is in a folder that the user has chosen, which is mostly a project of his own. */
export const isUsedInPlace = ({ path }: Pick<AppView, "path">): boolean =>
  /^([a-z]:)?[\\/]/i.test(path);
