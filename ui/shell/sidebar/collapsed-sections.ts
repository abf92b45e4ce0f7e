import { atomWithStorage } from "jotai/utils";

/** By section: true when the user has collapsed it. */
export const collapsedSidebarSectionsAtom = atomWithStorage<Readonly<Record<string, boolean>>>(
  "collapsed-sidebar-sections",
  {},
  undefined,
  { getOnInit: true },
);
