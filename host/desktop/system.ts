import {
  type LaunchProgram,
  launchProgram,
  type RunProgram,
  runProgram,
} from "#host/base/run-program.ts";

/** What this layer uses of the operating system; tests hand in another one. */
export interface System {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  run: RunProgram;
  launch: LaunchProgram;
}

export const thisSystem: System = {
  platform: process.platform,
  env: process.env,
  run: runProgram,
  launch: launchProgram,
};
