import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Some machines have no message bus, and nothing that needs one can be tried there. */
export const hasBusProgram = existsSync("/usr/bin/dbus-daemon");

/** A message bus for tests, on which none of this machine's programs answer. */
export interface TestBus {
  env: NodeJS.ProcessEnv;
  stop(): Promise<void>;
}

export async function startTestBus(): Promise<TestBus> {
  const folder = mkdtempSync(join(tmpdir(), "bus-"));
  const address = `unix:path=${join(folder, "bus")}`;
  const config = join(folder, "bus.conf");
  writeFileSync(
    config,
    `<busconfig>
      <type>session</type>
      <listen>${address}</listen>
      <auth>EXTERNAL</auth>
      <policy context="default">
        <allow user="*"/><allow own="*"/><allow send_destination="*"/><allow eavesdrop="true"/>
      </policy>
    </busconfig>`,
  );
  const daemon = spawn(
    "/usr/bin/dbus-daemon",
    [`--config-file=${config}`, "--nofork", "--print-address"],
    {
      stdio: ["ignore", "pipe", "ignore"],
    },
  );
  await once(daemon.stdout, "data");
  return {
    env: { DBUS_SESSION_BUS_ADDRESS: address },
    async stop() {
      const exited = once(daemon, "exit");
      daemon.kill();
      await exited;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
