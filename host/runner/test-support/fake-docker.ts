import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const script = `#!/bin/sh
echo "$*" >> "$0.log"
case $1 in
  build) if grep -q BROKEN "$3"; then printf "DEPRECATED\\nno such image\\n" >&2; exit 1; fi ;;
  top) shift 2; exec ps "$@" -g "$(cat "$0.pid")" ;;
  run) echo $$ > "$0.pid"; cd "\${8%:/app}"; for command; do :; done; exec sh -c "$command" ;;
esac`;

/** Writes a `docker` that records its calls, and runs a container's command in the mounted folder. */
export function installFakeDocker(home: string) {
  const folder = join(home, "bin");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "docker"), script, { mode: 0o755 });
  writeFileSync(join(folder, "docker.log"), "");
  const calls = () => readFileSync(join(folder, "docker.log"), "utf8").trim().split("\n");
  return { folder, calls };
}
