/*
 * Pairs the texts of each app upgrade with a check of whether an app needs it and the action that
 * carries it out. The toolchain is bound when the list is built, so a caller later passes only the
 * app itself.
 */
import type { AppUpgrade } from "#bridge/contracts/upgrade.ts";
import { addCapacitorToApp, needsCapacitorUpgrade } from "./capacitor.ts";
import { installComponentTagger, needsComponentTaggerUpgrade } from "./component-tagger.ts";
import type { AppToolchain } from "./toolchain.ts";

export interface AppUpgradeDefinition extends Pick<AppUpgrade, "id" | "title" | "description"> {
  /** Below the documentation site: how to do it by hand. */
  documentationPath: string;
  /**
   * May answer at once or with a promise, so a caller has to await it: a pending promise is truthy
   * and would pass for a yes.
   */
  isNeeded(appPath: string): Promise<boolean> | boolean;
  apply(app: { appName: string; appPath: string }): Promise<void>;
}

/** Changes that bring an older or an imported app up to what the application expects today. */
export function listAppUpgradeDefinitions(toolchain: AppToolchain): AppUpgradeDefinition[] {
  return [
    {
      id: "component-tagger",
      title: "Enable select component to edit",
      description: "Installs the Morvint Studio component tagger Vite plugin and its dependencies.",
      documentationPath: "/docs/upgrades/select-component",
      isNeeded: needsComponentTaggerUpgrade,
      apply: async ({ appPath }) => installComponentTagger(appPath, toolchain),
    },
    {
      id: "capacitor",
      title: "Upgrade to hybrid mobile app with Capacitor",
      description:
        "Adds Capacitor to your app, which lets it run on iOS and Android in addition to the web.",
      documentationPath: "/docs/guides/mobile-app#upgrade-your-app",
      isNeeded: needsCapacitorUpgrade,
      apply: async (app) => addCapacitorToApp({ ...app, toolchain }),
    },
    pnpmMigration(toolchain),
  ];
}

function pnpmMigration(toolchain: AppToolchain): AppUpgradeDefinition {
  // Read once per list, so title and description name the same version: a major of 11 gives "pnpm
  // 11" in both.
  const pnpm = `pnpm ${toolchain.managedPnpmMajor()}`;
  return {
    id: "pnpm-version-migration",
    title: `Migrate to ${pnpm}`,
    description: `This app has legacy pnpm metadata, so it runs with an older pnpm. This updates the packageManager pin and the lockfile together so everything matches ${pnpm}.`,
    documentationPath: "/docs/upgrades/pnpm-migration",
    // Called through the toolchain rather than passed on as a bare method, which would lose its
    // `this`.
    isNeeded: (appPath) => toolchain.needsPnpmMigration(appPath),
    apply: ({ appPath }) => toolchain.migrateAppToPnpmMajor({ appPath }),
  };
}
