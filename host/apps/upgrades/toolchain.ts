/** A command in the folder of an app. */
export interface AppCommand {
  command: string;
  args: string[];
  cwd: string;
  successMessage: string;
  /** Begins the error's message, which also holds all that the command has printed. */
  errorPrefix: string;
  /** For a program that exits with 0 although it has printed an error. */
  failureOutput?: RegExp;
  /** In place of the environment in which package managers run. */
  env?: NodeJS.ProcessEnv;
}

type PackageManager =
  | "pnpm"
  | "npm"
  | `pnpm@${number}`
  | `yarn@${string}`
  | "bun"
  | `bun@${string}`;

/** What upgrades and mobile builds need of the app runner. */
export interface AppToolchain {
  runLoggedCommand(command: AppCommand): Promise<void>;
  /** Runs a command of pnpm once more when only undecided build scripts have stopped it. */
  runCommandWithBuildSelfHeal(command: AppCommand): Promise<void>;
  /** "pnpm", "npm", an older version of pnpm, or a version of Yarn or Bun. */
  packageManagerOf(appPath: string): Promise<PackageManager>;
  /** For an installation with this package manager that adds no lock file of its own. */
  installFlags(appPath: string, manager: PackageManager): Promise<string[]>;
  managedPnpmEnv(): NodeJS.ProcessEnv;
  managedPnpmMajor(): number;
  needsPnpmMigration(appPath: string): Promise<boolean>;
  migrateAppToPnpmMajor(app: { appPath: string }): Promise<void>;
}
